/*
 * Supplies the backend that answers when no feature takes a change or a draft. The default one
 * does nothing and returns a failed result marked `not_wired`, with a message for the person.
 */
import type { ApprovalItem, ChangeRecord, ExecutionResult } from "@plenvaro/contracts";
import type { ExecutionOptions } from "@plenvaro/txn";
import type { ExecutionMode } from "../../assembly/server.ts";

export const NOT_WIRED_APPLY_MESSAGE = "这一类改动还没接通，没有施行。";
export const NOT_DELIVERED_MESSAGE = "没有能发这条消息的渠道，没有发出去。";

export interface ExecutionBackend {
  apply(change: ChangeRecord, options: ExecutionOptions): Promise<ExecutionResult>;
  deliver(item: ApprovalItem, options: ExecutionOptions): Promise<ExecutionResult>;
}

const NOT_WIRED: ExecutionBackend = {
  apply: async () => notWired(NOT_WIRED_APPLY_MESSAGE),
  deliver: async () => notWired(NOT_DELIVERED_MESSAGE),
};

/** Answers for what no feature can carry out. A live server never pretends: it doesn't ask the backend. */
export function createExecutionFallback(
  mode: ExecutionMode,
  backend = NOT_WIRED,
): ExecutionBackend & { mode: ExecutionMode } {
  // In live mode a backend that was passed in is ignored. In the other modes it is used, or the
  // default if none was given.
  return { mode, ...(mode === "live" ? NOT_WIRED : backend) };
}

function notWired(message: string): ExecutionResult {
  // Not retryable, since trying again would meet the same missing connection.
  return { status: "failed", not_wired: true, error: { message, retryable: false } };
}
