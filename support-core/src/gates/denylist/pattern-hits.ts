/*
 * Turns a text into the list of categories it touches, by running a pack's patterns over its
 * folded form. Both directions share one walk over categories and languages and differ in the test
 * they hand to it: for an incoming text a bare match is enough, while an outgoing one also has the
 * clause of each match checked for a denial.
 */
import { foldText } from "../../text/folded-text.ts";
import { clauseWindow, isNegatedClause } from "../scans/negation.ts";
import type { L3Category, L3Tables, WordsByCategory } from "./denylist-pack.ts";

export interface PatternHit {
  category: L3Category;
  /** Such as "refund.de.t2". */
  rule: string;
}

export function ruleName(category: L3Category, tier: "t1" | "t2" | "t3", language?: string): string {
  // Without a language the middle part drops out: "refund" and "t1" give "refund.t1".
  return [category, language, tier].filter((part) => part !== undefined).join(".");
}

/** A hit for each category and language of the words that the text holds. */
export function inboundHits(tables: Pick<L3Tables, "categories" | "langs" | "t2">, text: string): PatternHit[] {
  const words = foldText(text);
  return hitsOf(tables, tables.t2, "t2", (pattern) => pattern.test(words));
}

/** What a reply promises, apart from what it says it will not do. */
export function outboundHits(tables: L3Tables, text: string): { hits: PatternHit[]; negated_hits: PatternHit[] } {
  const words = foldText(text);
  // The same rule can land in both lists, when one match in the text is denied and another isn't.
  // Empty matches count for neither.
  const found = (negated: boolean) =>
    hitsOf(tables, tables.t3, "t3", (pattern, language) =>
      [...words.matchAll(new RegExp(pattern, "g"))].some(
        ({ 0: match, index }) =>
          match !== "" && isNegatedClause(clauseWindow(words, index, match), [language]) === negated,
      ),
    );
  return { hits: found(false), negated_hits: found(true) };
}

function hitsOf(
  { categories, langs }: Pick<L3Tables, "categories" | "langs">,
  words: WordsByCategory,
  tier: "t2" | "t3",
  isHit: (pattern: RegExp, language: L3Tables["langs"][number]) => boolean,
): PatternHit[] {
  return categories.flatMap((category) =>
    langs
      .filter((language) => words[category]?.[language]?.some((pattern) => isHit(pattern, language)))
      .map((language) => ({ category, rule: ruleName(category, tier, language) })),
  );
}
