/*
 * Builds the conversation section from message lists, then single quotes, then the draft in
 * `body`. Rows follow that order of keys, not their timestamps. Each source goes through `take`,
 * which adds its rows and marks its key as consumed, or does neither. A payload that gives no rows
 * gives no section.
 */
import { listOf, recordOf } from "@plenvaro/contracts/lenient";
import { type Fields, firstText, tableOf } from "../fields.ts";
import type { ThreadRole, ThreadRow, ThreadSection } from "./section.ts";
import { extractEntityLabel, type Names } from "./values.ts";

const ROLES = tableOf<ThreadRole>({
  inbound: "inbound",
  customer: "inbound",
  visitor: "inbound",
  buyer: "inbound",
  outbound: "outbound",
  agent: "outbound",
  assistant: "outbound",
  draft: "outbound",
  seller: "outbound",
  system: "system",
  context: "context",
});

const MESSAGE_LISTS = ["thread", "messages", "turns"];
const QUOTES = ["inbound_quote", "visitor_said", "parent_text"];

export function parseThreadRole(word: unknown): ThreadRole | undefined {
  return ROLES.get(firstText(word));
}

/** What was said so far, and last the draft that answers it. */
export function buildThreadSection(payload: Fields, consumed: Set<string>, names: Names): ThreadSection | undefined {
  const rows: ThreadRow[] = [];
  // All or nothing: one message without text makes `messageRow` return undefined, and the whole
  // list stays unconsumed. Adding the good rows alone would hide the bad one from the reader.
  const take = (key: string, taken: (ThreadRow | undefined)[]): void => {
    // What doesn't read as messages throughout is left for another section, which shows it whole.
    if (taken.length === 0 || !taken.every((row) => row !== undefined)) return;
    for (const row of taken) rows.push(row);
    consumed.add(key);
  };
  for (const key of MESSAGE_LISTS) {
    if (!(key in payload)) continue;
    const messages = listOf(payload[key]).map((message) => messageRow(recordOf(message), names));
    take(key, messages);
  }
  for (const key of QUOTES) {
    const text = firstText(payload[key]);
    if (text) take(key, [{ role: "inbound", text }]);
  }
  // Counted before the draft is added, because the title depends on whether anything came before
  // it.
  const earlier = rows.length;
  take("body", [draftRow(payload.body)]);
  if (rows.length === 0) return undefined;
  return { id: "thread", kind: "thread", title: earlier > 0 ? "往来" : "正文", rows, default_open: true };
}

function messageRow(message: Fields, names: Names): ThreadRow | undefined {
  const text = firstText(message.text, message.body);
  if (!text) return undefined;
  // A word that isn't in ROLES becomes "context", so the message is still shown. `who` is read
  // only where `role` is null or undefined, not where `role` is an unknown word.
  const role = parseThreadRole(message.role ?? message.who) ?? "context";
  const from = extractEntityLabel(message.from, names, message.from_label);
  const at = firstText(message.at);
  return { role, text, ...(from && { from }), ...(at && { at }) };
}

/** Nothing for a body that holds more than a subject and a text: the person has to see all that would leave. */
function draftRow(body: unknown): ThreadRow | undefined {
  // A body such as {subject, text, cc} is refused as a whole. `take` then leaves "body"
  // unconsumed, and `buildPayloadSections` can list it in full.
  if (Object.keys(recordOf(body)).some((key) => key !== "subject" && key !== "text")) return undefined;
  const text = firstText(recordOf(body).text, body);
  const subject = firstText(recordOf(body).subject);
  return text === undefined ? undefined : { role: "outbound", text, ...(subject && { subject }) };
}
