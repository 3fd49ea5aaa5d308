import { isRecord } from "@quorvane-ai/kiv-util-values";
import { present } from "../store-context.ts";

/** A conversation or a draft that waits for the answer to a gap. */
export interface GapWaiter {
  /** Tells one waiter from another. For a card it is the card's id. */
  thread_id: string;
  /** "chat", "reddit" or "draft". */
  channel: string;
  card_id?: string;
  role_id?: string;
  since: string;
  /** Of what the customer said. */
  language?: string;
  /** The preset by which the customer was told what happens next. */
  expectation?: string;
}

interface QueuedGap {
  id: string;
  waiting?: readonly GapWaiter[];
}

/** A thread that waits already keeps its place, its card and the time since which it has waited. */
export function addWaiter(waiting: readonly GapWaiter[], next: GapWaiter): GapWaiter[] {
  const { thread_id, channel, language, expectation } = next;
  if (!waiting.some((waiter) => waiter.thread_id === thread_id)) return [...waiting, next];
  return waiting.map((waiter) =>
    waiter.thread_id === thread_id ? { ...waiter, channel, ...present({ language, expectation }) } : waiter,
  );
}

/** The order of the queue: most waiters first, then whoever has waited longest. */
export function compareGapsByWaiting(a: QueuedGap, b: QueuedGap): number {
  const more = (b.waiting?.length ?? 0) - (a.waiting?.length ?? 0);
  return more || ascending(waitingSince(a), waitingSince(b)) || ascending(a.id, b.id);
}

export function parseWaiting(json: string | null | undefined): GapWaiter[] {
  try {
    const waiting: unknown = JSON.parse(json || "[]");
    if (!Array.isArray(waiting)) return [];
    return waiting.filter((waiter): waiter is GapWaiter => isRecord(waiter) && typeof waiter.thread_id === "string");
  } catch {
    // The question can still be answered without the list of who waits for it.
    return [];
  }
}

function waitingSince({ waiting = [] }: QueuedGap): number {
  return Math.min(...waiting.map(({ since }) => Date.parse(since)).filter(Number.isFinite));
}

function ascending<Value extends string | number>(a: Value, b: Value): number {
  return Number(a > b) - Number(a < b);
}
