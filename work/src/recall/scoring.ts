import type { Matter } from "../records/matter.ts";
import { mergeBigrams } from "./terms.ts";

/** All by which a matter can be found again. */
export interface RecallDocument {
  matter: Matter;
  /** The names of its people. */
  people: readonly string[];
  /** The names of its position and duty. */
  labels: readonly string[];
  /** The text of its timeline. */
  body: string;
}

export interface KeywordScore {
  /** From 0 to 1. */
  score: number;
  /** For each field that matched, such as "title:供应商". */
  why: string[];
  /** Every matter of a position has the same labels, so they alone never make a match strong. */
  strong: boolean;
}

const TITLE_WEIGHT = 3;
const TERMS_FOR_FULL_SCORE = 4;

/** A term counts once, for the weightiest field that holds it. */
export function keywordScore(terms: readonly string[], { matter, people, labels, body }: RecallDocument): KeywordScore {
  if (terms.length === 0) return { score: 0, why: [], strong: false };
  const fields = [
    { name: "title", weight: TITLE_WEIGHT, text: matter.title.toLowerCase() },
    { name: "summary", weight: 2, text: matter.context.summary.toLowerCase() },
    { name: "people", weight: 2, text: people.join(" ").toLowerCase() },
    { name: "labels", weight: 1, text: labels.join(" ").toLowerCase() },
    { name: "body", weight: 1, text: body.toLowerCase() },
  ];
  const matched = new Map<string, string[]>();
  let sum = 0;
  for (const term of terms) {
    const field = fields.find(({ text }) => text.includes(term));
    if (!field) continue;
    sum += field.weight;
    matched.set(field.name, [...(matched.get(field.name) ?? []), term]);
  }
  return {
    score: Math.min(1, sum / (TITLE_WEIGHT * Math.min(terms.length, TERMS_FOR_FULL_SCORE))),
    why: [...matched].map(([name, words]) => `${name}:${mergeBigrams(words).join(" ")}`),
    strong: matched.keys().some((name) => name !== "labels"),
  };
}

/** Every word of the query has to occur. */
export function textMatches(query: string, { matter, people, labels, body }: RecallDocument): boolean {
  const text = [matter.title, matter.context.summary, body, ...people, ...labels].join("\n").toLowerCase();
  return query
    .toLowerCase()
    .split(/\s+/)
    .every((word) => text.includes(word));
}
