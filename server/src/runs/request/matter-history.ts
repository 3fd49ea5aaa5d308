import type { ContextItem, RunTurn } from "@plenvaro/contracts/runs";
import { cutText, EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import type { Attachment, MatterEvent } from "@plenvaro/work";
import { historyAttachmentLabel } from "./message-brief.ts";

/** Its "status" lines say whether a held send has left, which the agent has to know. */
export const HELD_SEND_ACTOR_ID = "held_send";

/** The kind of the timeline entry that holds a request which an agent put into words for its person. */
export const BRIEF_ENTRY = "brief";

const TURN_CHARS = 4000;
const FOLDED_TURN_CHARS = 80;
const FOLD_CAP_TOKENS = 1200;
const FOLD_HEADING = "（更早的对话，每句只留开头）";
/** Folding moves the start of the history and so breaks the provider's cache: it makes room for many turns at once. */
const RETAIN_RATIO = 0.6;
const LINE_BREAK = /\r\n|[\n\v\f\r\u0085\u2028\u2029]/g;

export interface Turn {
  who: "系统" | "来信" | "人" | "你";
  text: string;
  run?: string;
  event: MatterEvent;
}

export function turnOf(event: MatterEvent, imagesBefore = 0): Turn | undefined {
  const who = speakerOf(event);
  if (!who) return undefined;
  const labels = who === "系统" ? [] : labelsOf(event.attachments ?? [], imagesBefore);
  const text = [event.text.trim(), ...labels].filter((part) => part !== "").join("\n");
  if (text === "") return undefined;
  return { who, text, event, ...(who === "你" && event.run_id !== undefined && { run: `run/${event.run_id}` }) };
}

/** Images are numbered through the whole conversation. */
export function turnsOf(events: readonly MatterEvent[]): Turn[] {
  let images = 0;
  return events.flatMap((event) => {
    const turn = turnOf(event, images);
    images += event.attachments?.filter(({ kind }) => kind === "image").length ?? 0;
    return turn ?? [];
  });
}

/** Who said it comes from the event's actor. The text has no say in that. */
export function recordOfTurn({ who, event: { actor }, text }: Turn): RunTurn {
  if (who === "人" && actor.kind === "person") return { by: "person", person_id: actor.id, text };
  return { by: who === "来信" ? "inbound" : who === "你" ? "agent" : "system", text };
}

/** How many of the oldest turns are folded. The newest never is. */
export function foldPoint(turns: readonly Turn[], budgetTokens: number): number {
  const retain = Math.floor(budgetTokens * RETAIN_RATIO);
  const costs = turns.map((turn) => costOf(lineOf(turn)));
  let point = 0;
  let total = 0;
  for (const [index, cost] of costs.entries()) {
    total += cost;
    if (total <= budgetTokens) continue;
    for (; total > retain && point < index; point += 1) total -= costs[point] ?? 0;
  }
  return point;
}

export function foldText(folded: readonly Turn[]): string {
  const lines = folded.map((turn) => foldedLineOf(turn) + (turn.run ? `（${turn.run}）` : ""));
  let total = lines.reduce((sum, line) => sum + costOf(line), 0);
  let skipped = 0;
  for (; total > FOLD_CAP_TOKENS && skipped < lines.length - 1; skipped += 1) total -= costOf(lines[skipped] ?? "");
  return [FOLD_HEADING, ...(skipped > 0 ? [`（再早的 ${skipped} 句略）`] : []), ...lines.slice(skipped)].join("\n");
}

export function matterHistoryItem(history: {
  turns: readonly Turn[];
  budgetTokens: number;
  matter_id: string;
}): ContextItem | undefined {
  const { turns, budgetTokens, matter_id } = history;
  if (turns.length === 0) return undefined;
  const point = foldPoint(turns, budgetTokens);
  const content = [...(point > 0 ? [foldText(turns.slice(0, point))] : []), ...turns.slice(point).map(lineOf)].join(
    "\n",
  );
  return {
    id: `history_${matter_id}`,
    kind: "history",
    source_ref: { type: "matter", id: matter_id },
    sensitivity: "internal",
    content,
    bytes: Buffer.byteLength(content),
  };
}

function speakerOf({ kind, actor }: MatterEvent): Turn["who"] | undefined {
  const system = actor.kind === "system" ? actor.id : "";
  if (kind === "status") return system === HELD_SEND_ACTOR_ID ? "系统" : undefined;
  if (kind === BRIEF_ENTRY) return "系统";
  if (kind === "human_message") return system.startsWith("channel:") ? "来信" : "人";
  return kind === "agent_message" ? "你" : undefined;
}

function labelsOf(attachments: readonly Attachment[], imagesBefore: number): string[] {
  let count = imagesBefore;
  return attachments.map((attachment) => {
    if (attachment.kind === "image") count += 1;
    return historyAttachmentLabel(attachment, attachment.n ?? count);
  });
}

/** A turn's further lines are indented, so that no message can start a turn of its own. */
function lineOf(turn: Turn): string {
  return `${turn.who}：${shownPartOf(turn, TURN_CHARS).replace(LINE_BREAK, "\n  ")}`;
}

function foldedLineOf(turn: Turn): string {
  return `${turn.who}：${shownPartOf(turn, FOLDED_TURN_CHARS).replace(LINE_BREAK, " ")}`;
}

function shownPartOf({ who, text }: Turn, most: number): string {
  const clipped = text.length > most ? `${cutText(text, most)}…` : text;
  return who === "来信" ? EXTERNAL_FENCE.fencePayload(clipped) : clipped;
}

/** Three bytes are about a token, in Chinese as in English. One more is for the line break. */
function costOf(line: string): number {
  return Math.ceil(Buffer.byteLength(line) / 3) + 1;
}
