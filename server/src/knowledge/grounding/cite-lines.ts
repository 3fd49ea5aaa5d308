import { cutText, EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import { MOST_FACT_CHARS, type LibraryFact, type TaggedFact } from "./library.ts";

// The lines on which a model tells the system what its draft rests on: how they are asked for, and how they are read.

const MOST_MISSING_CHARS = 200;
/** Not a bare "Missing": a reply about a parcel may well have such a line. */
const CITE_LINE = /^[ \t>*_`]*(?:(依据|sources)|缺资料|missing facts)[ \t*_`]*[:：](.*)$/i;
const MARKS = " \t*_`";
const NOTHING = /^(?:无|没有|none|n\/a|-)?$/i;
const TAG = /\bK\d+\b/gi;
const PLACEHOLDER =
  /\[(?!removed\])[^\][\n]{1,40}\]|\{\{[^{}]{1,40}\}\}|\bX{3,}\b|\bTBD\b|待补|（此处填|<insert[^>]{0,40}>/i;

const ONLY_THESE = "写给外人的稿子里，关于品牌的事实只能来自给你的资料、工具查到的和用户说的，没有的不要编。";
const ASK_SOURCES = "稿子正文之后另起一行写「依据：」，列出用到的编号（如 K1、K3），一条没用就写「依据：无」。";
const ASK_MISSING =
  "对方问到而你查不到的事实，正文里只说会去确认，不要留占位符；在正文之后另起一行写「缺资料：」和缺的是什么（中文，带上产品名，几项用「、」隔开）。系统会去问人。";
const ONLY_IN_DRAFTS = "这样的行只写在稿子里，系统会把它们拿掉，对方看不到。";

export function tagged(facts: readonly LibraryFact[]): TaggedFact[] {
  return facts.map((fact, index) => ({ ...fact, text: cutText(fact.text, MOST_FACT_CHARS), tag: `K${index + 1}` }));
}

export function libraryPrompt(facts: readonly TaggedFact[], { whole }: { whole: boolean }): string {
  if (facts.length === 0) return [ONLY_THESE, ASK_MISSING, ONLY_IN_DRAFTS].join("\n");
  const heading = whole ? "品牌的资料：" : "品牌的资料里和这次有关的部分（不是全部）：";
  // On one line each, so that no fact can pose as another.
  const lines = facts.map(
    ({ tag, text, caveat }) => `[${tag}] ${text.replace(/\s+/g, " ")}${caveat ? `（${caveat}）` : ""}`,
  );
  const library = lines.join("\n");
  const fenced = EXTERNAL_FENCE.fencePayload(library, library.length * 2);
  return [heading, fenced, ONLY_THESE, ASK_SOURCES, ASK_MISSING, ONLY_IN_DRAFTS].join("\n");
}

/** `used` is absent where the model wrote no sources line, and empty where it named none. */
export function splitCiteLines(written: string): { text: string; used?: Set<string>; missing?: string } {
  const kept: string[] = [];
  let used: Set<string> | undefined;
  let missing: string | undefined;
  for (const line of written.split("\n")) {
    const [counted, isSources, rest = ""] = CITE_LINE.exec(line.trimEnd()) ?? [];
    const body = withoutMarks(rest);
    if (counted === undefined) kept.push(line);
    else if (isSources) used = new Set([...(used ?? []), ...(body.toUpperCase().match(TAG) ?? [])]);
    else missing = NOTHING.test(body) ? undefined : cutText(body.replace(/^[<「"“]|[>」"”]$/g, ""), MOST_MISSING_CHARS);
  }
  const text = kept
    .join("\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
  return { text, ...(used && { used }), ...(missing && { missing }) };
}

/** A gap of a template that was left in a draft. */
export function hasPlaceholder(text: string): boolean {
  return PLACEHOLDER.test(text);
}

function withoutMarks(text: string): string {
  let [start, end] = [0, text.length];
  while (start < end && MARKS.includes(text.charAt(start))) start += 1;
  while (end > start && MARKS.includes(text.charAt(end - 1))) end -= 1;
  return text.slice(start, end).trim();
}
