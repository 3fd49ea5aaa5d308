import type { ApprovalItem, ApprovalState } from "@plenvaro/contracts";
import type { TxnRuntime } from "../runtime.ts";
import { TxnError } from "../txn-error.ts";

/** The kinds of cards that the executor carries out. The others end with their decision. */
export const EXECUTABLE_KINDS = ["outbound_draft", "staged_change"];

/** A card of any other kind is taken too, but only a person can decide it. */
const KNOWN_KINDS = [
  ...EXECUTABLE_KINDS,
  "autonomy_promotion",
  "computer_use",
  "daily_plan",
  "daily_report",
  "digest",
  "official_plugin",
  "policy_change",
  "scheduled_task",
  "seo_report",
  "skill_promotion",
  "system_alert",
  "weekly_review",
];

export function isKnownKind(kind: string): boolean {
  return KNOWN_KINDS.includes(kind);
}

export function isExecutable({ kind }: Pick<ApprovalItem, "kind">): boolean {
  return EXECUTABLE_KINDS.includes(kind);
}

/** The state that a card had before anybody began to apply it. */
export function approvedStateOf({ automation, decision }: ApprovalItem): ApprovalState {
  if (automation.auto_approved) return "auto_approved";
  return decision?.action === "approve_edited" ? "approved_edited" : "approved";
}

export function requireCard({ store }: TxnRuntime, id: string): ApprovalItem {
  const item = store.getApproval(id);
  if (!item) throw new TxnError("not_found", `审批项不存在：${id}`, { id });
  return item;
}

/** Stores the card with other members, and when that was: now, unless they say so themselves. */
export function updateCard(runtime: TxnRuntime, item: ApprovalItem, members: Partial<ApprovalItem>): ApprovalItem {
  const updated = { ...item, updated_at: runtime.now(), ...members };
  runtime.store.putApproval(updated);
  return updated;
}
