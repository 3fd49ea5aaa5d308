import type { ContextItem } from "@plenvaro/contracts/runs";
import { chatContentText, type ChatMessage } from "@plenvaro/model-gateway";
import { plainText } from "./plain-text.ts";

/** What the brand itself has laid down. */
const SYSTEM_KINDS = new Set(["policy", "brand"]);
const POSITION_STATE = "position_state";
const SETUP_STATE_ID = "setup_state";
const MEMORY_RECALL_ID = "memory_recall";
const HEAD_LINE = /^\[(\w+):([^\]\n]+)\]\n/;

/** A context item as it is read back from a message. */
export interface Block {
  kind: string;
  id: string;
  body: string;
}

export function contextRoleOf(kind: string): "system" | "user" {
  return SYSTEM_KINDS.has(kind) ? "system" : "user";
}

/** The more often an item changes, the later it comes. */
export function rankOf({ kind, id }: ContextItem): number {
  if (SYSTEM_KINDS.has(kind)) return kind === "policy" ? 0 : 1;
  if (kind === "history") return 2;
  if (kind === "matter_summary") return 4;
  if (id.startsWith(POSITION_STATE)) return 5;
  if (id === SETUP_STATE_ID) return 6;
  if (kind === "app_events") return 7;
  if (kind === "time") return 8;
  if (kind === "thread") return 9;
  return id === MEMORY_RECALL_ID ? 10 : 3;
}

export function contextMessage({ kind, id, content }: ContextItem): ChatMessage {
  return { role: contextRoleOf(kind), content: `[${kind}:${id}]\n${plainText(content)}` };
}

/** Only a message's first line can be a head line, so a mail can't pose as a policy. */
export function blocksOf(messages: readonly ChatMessage[]): Block[] {
  return messages.flatMap(({ role, content }) => {
    if (role === "tool" || role === "assistant") return [];
    const text = chatContentText(content);
    const [head, kind, id] = HEAD_LINE.exec(text) ?? [];
    return head && kind && id ? [{ kind, id, body: text.slice(head.length) }] : [];
  });
}

export function threadBody(messages: readonly ChatMessage[]): string {
  return blocksOf(messages).find(({ kind }) => kind === "thread")?.body ?? "";
}
