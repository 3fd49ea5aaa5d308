import type { ApprovalItem } from "@plenvaro/contracts";
import { isDue } from "./card-lifetime.ts";
import type { TxnRuntime } from "./runtime.ts";

/** The kinds of cards that the executor carries out. The others end with their decision. */
export const EXECUTABLE_KINDS = ["outbound_draft", "staged_change"];

export function isExecutable({ kind }: Pick<ApprovalItem, "kind">): boolean {
  return EXECUTABLE_KINDS.includes(kind);
}

/** Hands over a card that has just been approved, unless it has to wait. */
export async function applyApproved(runtime: TxnRuntime, item: ApprovalItem): Promise<void> {
  if (!isExecutable(item) || runtime.opts.timedElsewhere?.(item)) return;
  if (!isDue(runtime, item, item.decision?.at ?? item.updated_at, {})) return;
  try {
    await runtime.applier?.(item);
  } catch {
    // The approval stands. What could not be applied at once is due, and is taken up again with everything that is.
  }
}
