/*
 * Writes the Chinese sentences by which a card tells where its lesson came from. sourcesOf
 * flattens the evidence of a group of lessons into one list without repeats. storyOf then joins
 * who, the days, the cards and the deed, which didWhat words by the signals in that list.
 */
import type { Lesson, LessonEvidence, LessonSignal } from "../lesson.ts";
import { quoted } from "../rule-text.ts";

/** One piece of evidence, as a card shows it. */
export type LessonSource = Omit<LessonEvidence, "tool_surface" | "signal"> & { signal: LessonSignal };

type SourceTitle = (card_id: string) => string | undefined;

const ENDING = "采纳就写进你的个人层，不采纳以后不再提。";
const CORRECTIONS: ReadonlySet<LessonSignal> = new Set(["reject", "edit_diff", "redirect"]);
const SHOWN = 3;
const RULE_CHARS = 40;
const PASSAGE_CHARS = 20;
const TITLE_CHARS = 18;

/** Each once, oldest first. */
export function sourcesOf(cluster: readonly Pick<Lesson, "signal" | "evidence">[]): LessonSource[] {
  const sources = new Map<string, LessonSource>();
  for (const lesson of cluster) {
    for (const { tool_surface: _surface, signal = lesson.signal, ...record } of lesson.evidence) {
      // The card identifies a record, or else its run does. The same quote at the same time from
      // one card counts once, even when two lessons hold it.
      const key = JSON.stringify([record.approval_item_id ?? record.run_id ?? "", record.at, record.quote]);
      // The copy keeps a card's sources apart from the lists inside the lessons, such as deleted.
      if (!sources.has(key)) sources.set(key, { ...structuredClone(record), signal });
    }
  }
  return [...sources.values()].sort((a, b) => a.at.localeCompare(b.at));
}

export function didWhat(signals: ReadonlySet<LessonSignal>, rule: string, sources: readonly LessonSource[]): string {
  const shown = quoted(rule, RULE_CHARS);
  const isOnly = (signal: LessonSignal): boolean => signals.size === 1 && signals.has(signal);
  if (isOnly("reject")) return `点了「不要」，理由是${shown}`;
  // Each source must name what it deleted; if one doesn't, the wording falls to the plain edit
  // below.
  if (isOnly("edit_diff") && sources.every(({ deleted = [] }) => deleted.length > 0)) {
    const passages = distinct(sources.flatMap(({ deleted = [] }) => deleted)).slice(0, SHOWN);
    return `把草稿里的${passages.map((passage) => quoted(passage, PASSAGE_CHARS)).join("")}删掉了`;
  }
  if (isOnly("edit_diff")) return `把草稿改成了${shown}`;
  if (isOnly("redirect")) return `给了指导：${shown}`;
  // A rejection mixed with a redirect is still a correction; one reflection among them gives the
  // vaguer wording.
  return signals.isSubsetOf(CORRECTIONS) ? `纠正过同一件事：${shown}` : `出现过同一条：${shown}`;
}

/** Tells the person when, and on which cards, a lesson was learnt. */
export function storyOf(
  sources: readonly LessonSource[],
  rule: string,
  hits: number,
  titleOf: SourceTitle,
  who = "你",
): string {
  if (sources.length === 0) return `${hits} 次同类纠正攒出来的一条：${quoted(rule, RULE_CHARS)}。${ENDING}`;
  const days = distinct(sources.map(({ at }) => at.slice(5, 10)));
  const dates = days.slice(0, SHOWN).join("、") + (days.length > SHOWN ? " 等" : "");
  const each = Math.max(sources.length, hits) > 1 ? "都" : "";
  const deed = didWhat(new Set(sources.map(({ signal }) => signal)), rule, sources);
  return `${who} ${dates} 在${placeOf(sources, titleOf)}${each}${deed}。${ENDING}`;
}

export function distinct(texts: readonly (string | undefined)[]): string[] {
  return [...new Set(texts)].filter((text): text is string => Boolean(text));
}

function placeOf(sources: readonly LessonSource[], titleOf: SourceTitle): string {
  const cards = distinct(sources.map(({ approval_item_id }) => approval_item_id));
  const count = Math.max(cards.length, 1);
  const titles = distinct(cards.map((id) => titleOf(id)?.trim())).map((title) => quoted(title, TITLE_CHARS));
  if (titles.length === 0) return ` ${count} 张卡上`;
  const named = titles.slice(0, SHOWN).join("");
  // Cards without a title, or two with the same one, leave fewer titles than cards, so the count
  // is given. Five cards with five titles show three and then the total.
  if (titles.length < count) return `${named}等 ${count} 张卡上`;
  return count > SHOWN ? `${named} 等 ${count} 张卡上` : `${named}上`;
}
