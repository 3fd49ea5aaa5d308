import type { ApprovalItem } from "@plenvaro/contracts";
import type { TxnRuntime } from "./runtime.ts";
import { TxnError } from "./txn-error.ts";

/** The kinds of cards that the executor carries out. The others end with their decision. */
export const EXECUTABLE_KINDS = ["outbound_draft", "staged_change"];

export function isExecutable({ kind }: Pick<ApprovalItem, "kind">): boolean {
  return EXECUTABLE_KINDS.includes(kind);
}

export function requireCard({ store }: TxnRuntime, id: string): ApprovalItem {
  const item = store.getApproval(id);
  if (!item) throw new TxnError("not_found", `审批项不存在：${id}`, { id });
  return item;
}

/** Stores the card with other members, and when that was. */
export function updateCard(runtime: TxnRuntime, item: ApprovalItem, members: Partial<ApprovalItem>): ApprovalItem {
  const updated = { ...item, ...members, updated_at: runtime.now() };
  runtime.store.putApproval(updated);
  return updated;
}
