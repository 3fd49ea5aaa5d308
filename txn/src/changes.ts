/*
 * Fetches a change that has to exist, and builds the keys by which applications to the same target
 * exclude each other.
 */
import { referenceKey, type ApprovalItem, type ChangeRecord } from "@plenvaro/contracts";
import type { TxnRuntime } from "./runtime.ts";
import { TxnError } from "./txn-error.ts";

export function requireChange({ store }: TxnRuntime, id: string): ChangeRecord {
  const change = store.getChange(id);
  if (!change) throw new TxnError("not_found", `变更不存在：${id}`, { id });
  return change;
}

/** What nobody else may apply to at the same time. */
export function applyKeyOf({ target, kind }: Pick<ChangeRecord, "target" | "kind">): string {
  return `${referenceKey(target)}|${kind}`;
}

/**
 * Has the form of a change's key, so a draft and an outbound_draft change on one object share it.
 */
export function draftKeyOf({ subject }: Pick<ApprovalItem, "subject">): string {
  return applyKeyOf({ target: subject.object, kind: "outbound_draft" });
}
