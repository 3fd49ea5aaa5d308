import { cutCharacters } from "../text/cut-text.ts";
import { textOf } from "../text/lenient.ts";
import { splitSentences } from "../text/sentences.ts";

/** In whole characters: a line up to the first is a title as it stands; the head of a longer text gets the second. */
const WHOLE_TITLE_MAX = 60;
const TITLE_HEAD_MAX = 40;

// The look-behind lets a run of marks be tried once, from its start.
const END_MARKS = /(?<![。！？；!?;.…])[。！？；!?;.…]+([”’"'」』）)\]]*)$/;

/** A title for what a person typed as a task. Where that is too long for one, `summary` keeps all of it. */
export function splitTaskText(typed: string): { title: string; summary?: string } {
  const text = textOf(typed).trim();
  const [firstLine = ""] = text.split(/[\r\n]/, 1);
  if (firstLine === text && fits(text, WHOLE_TITLE_MAX)) return { title: text };
  const [first = ""] = splitSentences(firstLine);
  const sentence = first.trimEnd().replace(END_MARKS, "$1").trimEnd();
  const head = sentence !== "" && fits(sentence, TITLE_HEAD_MAX) ? sentence : cutCharacters(firstLine, TITLE_HEAD_MAX);
  return { title: `${head.trimEnd()}…`, summary: text };
}

function fits(text: string, characters: number): boolean {
  return cutCharacters(text, characters).length === text.length;
}

export type ReportNoun = "weekly" | "daily" | "monthly" | "report";

const REPORT_WORDS: readonly (readonly [ReportNoun, RegExp])[] = [
  ["weekly", /周报|weekly/i],
  ["daily", /日报|daily/i],
  ["monthly", /月报|monthly/i],
];

/** What a reply calls the report with this title. */
export function replyReportNoun(title?: string): ReportNoun {
  return REPORT_WORDS.find(([, words]) => words.test(textOf(title)))?.[0] ?? "report";
}
