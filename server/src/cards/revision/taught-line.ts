import { membersOf, textOf } from "@plenvaro/contracts/cards";
import { jsonObjectInAnswer } from "@plenvaro/contracts/text";

export const TAUGHT_TAG = "学到";

/** What a person's words on one draft teach. */
export interface TaughtLesson {
  /** For all drafts of this kind, or for this one alone. */
  scope: "similar_cases" | "single_reply";
  lesson: string;
  /** What they said about the product. */
  facts?: string[];
  used?: string[];
  sources?: string[];
  missing?: string[];
}

const LISTS = ["facts", "used", "sources", "missing"] as const;
const TAUGHT_LINE = new RegExp(`^[ \\t>*_\`]*(?:${TAUGHT_TAG}|taught)[ \\t*_\`]*[:：] *(\\{.*\\})[ \\t*_\`]*$`, "i");

/** Takes the line off the end of a reply, also when its JSON is broken: it is never part of the draft. */
export function splitTaughtLine(raw: string): { text: string; taught?: TaughtLesson } {
  const reply = raw.trimEnd();
  const start = reply.lastIndexOf("\n") + 1;
  const json = TAUGHT_LINE.exec(reply.slice(start))?.[1];
  if (json === undefined) return { text: raw };
  const taught = taughtFromObject(jsonObjectInAnswer(json));
  return { text: reply.slice(0, start).trimEnd(), ...(taught && { taught }) };
}

export function taughtFromObject(value: unknown): TaughtLesson | undefined {
  const record = membersOf(value);
  const { scope } = record;
  const lesson = textOf(record.lesson)?.trim();
  if (!lesson || (scope !== "similar_cases" && scope !== "single_reply")) return undefined;
  const taught: TaughtLesson = { scope, lesson };
  for (const name of LISTS) {
    const given = record[name];
    const texts = Array.isArray(given) ? given.flatMap((entry) => textOf(entry)?.trim() || []) : [];
    if (texts.length > 0) taught[name] = texts;
  }
  return taught;
}
