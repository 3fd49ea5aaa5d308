/*
 * Gives a topic its title and summary, either by rule from the messages or by reading a model's
 * answer. `dispatchesOf` gathers the matters handed over in the messages, and `ruleSummary` lists
 * them after the person's first words.
 */
import type { DispatchView } from "@plenvaro/api";
import type { Message } from "../chat/records.ts";
import { oneLine } from "../one-line.ts";

const TITLE_CHARS = 24;

export interface Summary {
  title: string;
  summary: string;
}

export type TopicDispatch = Pick<DispatchView, "matter_id" | "title" | "position_name"> & { batch_id?: string };

/** Each matter once. */
export function dispatchesOf(rows: Message[]): TopicDispatch[] {
  const byMatter = new Map<string, TopicDispatch>();
  for (const { dispatches = [], fanout, fanout_summary: batch = fanout } of rows) {
    for (const { matter_id, title, position_name } of dispatches) {
      // The first mention wins, with its title and batch, and the matters keep the order in which
      // they first appear.
      if (byMatter.has(matter_id)) continue;
      byMatter.set(matter_id, { matter_id, title, position_name, ...(batch && { batch_id: batch.batch_id }) });
    }
  }
  return [...byMatter.values()];
}

/** Made without a model: for a topic that none has summed up yet, or could. */
export function ruleSummary(rows: Message[]): Summary {
  // Only the first three messages of the person count. One without text is represented by the name
  // of its first attachment.
  const said = rows
    .filter(({ role }) => role === "user")
    .slice(0, 3)
    .map(({ text, attachments }) => text || (attachments?.[0]?.name ?? ""));
  const lines = said.map((text) => `- 你说：${oneLine(text, 60)}`);
  const handedOver = dispatchesOf(rows).map(({ position_name, title }) => `${position_name}「${oneLine(title, 20)}」`);
  if (handedOver.length > 0) lines.push(`- 交出去的事：${handedOver.join("；")}`);
  return { title: oneLine(said[0] ?? "", TITLE_CHARS) || "（没说什么）", summary: lines.join("\n") };
}

/** A model's answer: a line with the title, then the summary. */
export function parseSummary(text: string): Summary | undefined {
  const lines = text
    .replaceAll("\r", "")
    .split("\n")
    .map((line) => line.trimEnd());
  // Leading blank lines are skipped. If all are blank, `findIndex` gives -1, which `Math.max`
  // turns into 0 so that `slice` does not count from the end.
  const [first = "", ...rest] = lines.slice(Math.max(0, lines.findIndex(Boolean)));
  // Heading marks go before the label, so "# 标题：报价" becomes "报价".
  const head = first
    .replace(/^#+\s*/, "")
    .replace(/^标题[:：]\s*/, "")
    .trim();
  const body = rest.join("\n").trim();
  if (head === "" && body === "") return undefined;
  // Title and body stand in for each other: an answer of one line serves as both.
  return { title: oneLine(head || body, TITLE_CHARS), summary: body || head };
}
