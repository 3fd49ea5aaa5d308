import type { Store } from "@plenvaro/core";
import type { Stage } from "@plenvaro/support-core/learning";

/** One conversation with a customer, as the support desk keeps count of it. */
export interface SupportThread {
  /** The conversation's own id. */
  id: string;
  messages: number;
  agent_replies: number;
  last_outbound_at?: string;
  /** The latest mails that were counted, since each may be told of again. */
  counted: string[];
  /** Set while the customer waits for an answer. */
  waiting?: { since: string; due_at: string; was_told?: true };
  /** Whether they have bought already, as a model judged it once. */
  stage?: Stage | "unclear";
}

export type ThreadLedger = ReturnType<typeof openThreadLedger>;

export function openThreadLedger(file: Store) {
  // Only what nobody has been told of yet is due, so a beat reads no more than it has to deal with.
  const threads = file.records("support_threads", ({ waiting }: SupportThread) => ({
    due_ms: waiting && !waiting.was_told ? Date.parse(waiting.due_at) : undefined,
  }));
  return {
    get: (thread_id: string): SupportThread | undefined => threads.get(thread_id),
    set: (thread_id: string, row: Omit<SupportThread, "id">): void => threads.put({ ...row, id: thread_id }),
    /** Only by saying that the column isn't NULL does the query find its index. */
    dueBy: (now_ms: number): SupportThread[] => threads.select("due_ms IS NOT NULL AND due_ms <= ?", now_ms),
  };
}
