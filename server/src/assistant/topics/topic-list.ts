/*
 * Writes closed topics as short text for the model's prompt. `recentTopics` walks back from the
 * newest, has `topicLine` word each one, and stops at the limit of topics or tokens. A topic
 * without a stored summary gets one by rule from its messages.
 */
import { attachmentRef } from "../../attachments/index.ts";
import type { Message, Segment } from "../chat/records.ts";
import { dispatchesOf, ruleSummary, type TopicDispatch } from "./summaries.ts";
import { textTokens } from "./tokens.ts";

export const RECENT_TOPICS = 6;
export const TOPICS_BUDGET = 2_000;
const MOST_FILES_NAMED = 10;

export interface ClosedTopic {
  segment: Pick<Segment, "started_at" | "title" | "summary"> & { dispatches?: TopicDispatch[] };
  rows: Message[];
  /** Its number in the conversation. */
  n?: number;
}

/** All that the model still sees of a closed topic. */
export function topicLine({ segment, rows, n }: ClosedTopic): string {
  const byRule = segment.summary === undefined ? ruleSummary(rows) : undefined;
  const place = n === undefined ? "" : `（第 ${n} 段，${rows.length} 句）`;
  // A stored list is used even when empty. The messages are searched only if there is none.
  const matters = (segment.dispatches ?? dispatchesOf(rows)).map(({ matter_id }) => matter_id);
  return [
    `### ${segment.started_at.slice(0, 10)} ${segment.title ?? byRule?.title ?? ""}${place}`,
    segment.summary ?? byRule?.summary,
    ...(matters.length > 0 ? [`- 事项编号：${matters.join("、")}（进度用工具现查）`] : []),
    ...attachmentNote(rows),
  ].join("\n");
}

/** The newest topics that fit, and the newest of all in any case. `closed` and the text run from old to new. */
export function recentTopics(closed: ClosedTopic[]): { text: string; count: number; tokens: number } {
  const lines: string[] = [];
  let tokens = 0;
  for (const topic of closed.slice(-RECENT_TOPICS).reverse()) {
    const line = topicLine(topic);
    const size = textTokens(line);
    // Stops at the first topic that does not fit, so no gap arises: with sizes 1500, 600 and 100
    // from the newest back, only the first is kept, though the third would fit.
    if (lines.length > 0 && tokens + size > TOPICS_BUDGET) break;
    lines.unshift(line);
    tokens += size;
  }
  return { text: lines.join("\n\n"), count: lines.length, tokens };
}

function attachmentNote(rows: Message[]): string[] {
  // The index counts within its own message, so references are made before the list is flattened
  // and cut to the last ten.
  const files = rows.flatMap(({ id, attachments = [] }) =>
    attachments.map(({ name }, index) => `「${name}」（编号 ${attachmentRef(id, index)}）`),
  );
  return files.length > 0 ? [`- 附件：${files.slice(-MOST_FILES_NAMED).join("、")}`] : [];
}
