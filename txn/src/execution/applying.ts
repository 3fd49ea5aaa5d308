import type { ApprovalItem } from "@plenvaro/contracts";
import { isDue } from "../cards/card-lifetime.ts";
import { isExecutable } from "../cards/cards.ts";
import type { TxnRuntime } from "../runtime.ts";

/** Hands over a card that has just been approved, unless it has to wait. */
export async function applyApproved(runtime: TxnRuntime, item: ApprovalItem): Promise<void> {
  if (!isExecutable(item) || runtime.opts.timedElsewhere?.(item)) return;
  if (!isDue(runtime, item, {})) return;
  try {
    await runtime.applier?.(item);
  } catch {
    // The approval stands. What could not be applied at once is due, and is taken up again with everything that is.
  }
}
