import type { ApprovalItem } from "@plenvaro/contracts";
import { mayApply } from "../cards/card-lifetime.ts";
import { isExecutable } from "../cards/cards.ts";
import type { TxnRuntime } from "../runtime.ts";
import { TxnError } from "../txn-error.ts";

/** Hands over a card that has just been approved, unless it has to wait. */
export async function applyApproved(runtime: TxnRuntime, item: ApprovalItem): Promise<void> {
  if (!isExecutable(item) || runtime.opts.timedElsewhere?.(item)) return;
  if (!mayApply(runtime, item, {})) return;
  try {
    await runtime.applier?.(item);
  } catch (error) {
    // The approval stands, and the next pass takes the card up again. A busy target is no failure.
    if (!(error instanceof TxnError && error.code === "conflict")) runtime.report(error);
  }
}
