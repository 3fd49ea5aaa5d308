import type { ApprovalItem } from "@plenvaro/contracts";
import type { TxnRuntime } from "./runtime.ts";
import { TxnError } from "./txn-error.ts";

export function requireCard({ store }: TxnRuntime, id: string): ApprovalItem {
  const item = store.getApproval(id);
  if (!item) throw new TxnError("not_found", `审批项不存在：${id}`, { id });
  return item;
}

/** Stores the card with other members, and when that was. */
export function store(runtime: TxnRuntime, item: ApprovalItem, members: Partial<ApprovalItem>): ApprovalItem {
  const changed = { ...item, ...members, updated_at: runtime.now() };
  runtime.store.putApproval(changed);
  return changed;
}
