import type { ApprovalItem } from "@plenvaro/contracts";
import { termOf } from "../execution/execution-snapshot.ts";
import { isoTimeMs } from "./hold-time.ts";
import { expiryFor } from "../policy.ts";
import type { ApplyOptions, ExpiryTarget } from "../ports.ts";
import type { TxnRuntime } from "../runtime.ts";

/** When a card that can expire does so, if nobody decides it. Nothing for one that waits for ever. */
export function expiryOf(runtime: TxnRuntime, card: ExpiryTarget): string | undefined {
  const chosen = chosenExpiry(runtime, card);
  return chosen === undefined ? expiryFor(runtime.policy, card.kind, card.created_at) : (chosen ?? undefined);
}

function chosenExpiry(runtime: TxnRuntime, card: ExpiryTarget): string | null | undefined {
  try {
    return runtime.opts.expiryFor?.(card);
  } catch {
    // A card without a chosen time still has the usual one.
    return undefined;
  }
}

/** The instant before which the card is not to be applied. */
export function holdUntilMs(item: Pick<ApprovalItem, "decision" | "payload">): number | undefined {
  return isoTimeMs(termOf(item, "hold_until"));
}

/** When an approval can no longer be taken back, so that it can be applied. */
export function windowEndMs(runtime: TxnRuntime, item: ApprovalItem): number {
  const windowMs = runtime.policy.cancel_window_sec * 1_000;
  const approvedMs = Date.parse(item.decision?.at ?? item.updated_at);
  // The clock was set back since: the card would wait until it has caught up.
  const isFromFuture = approvedMs - Date.parse(runtime.now()) > windowMs;
  const end = isFromFuture ? 0 : approvedMs + windowMs;
  return Math.max(end, holdUntilMs(item) ?? end);
}

/** Whether an approved card is due, and not held back by the halt. */
export function mayApply(runtime: TxnRuntime, item: ApprovalItem, options: ApplyOptions): boolean {
  return isDue(runtime, item, options) && !runtime.opts.isHeld?.(item);
}

/** Whether an approval has waited long enough. A draft that no person approved has nothing to wait for. */
function isDue(
  runtime: TxnRuntime,
  item: ApprovalItem,
  { skip_cancel_window, now = runtime.now() }: ApplyOptions,
): boolean {
  const leavesAtOnce = skip_cancel_window || (item.kind === "outbound_draft" && item.state === "auto_approved");
  const due = leavesAtOnce ? (holdUntilMs(item) ?? 0) : windowEndMs(runtime, item);
  return Date.parse(now) >= due;
}
