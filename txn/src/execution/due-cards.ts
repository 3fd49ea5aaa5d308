import { APPROVED_APPROVAL_STATES, type ApprovalItem } from "@plenvaro/contracts";
import { mayApply } from "../cards/card-lifetime.ts";
import { EXECUTABLE_KINDS } from "../cards/cards.ts";
import { applyKeyOf, draftKeyOf } from "../changes/changes.ts";
import { linkedChange } from "../changes/linked-change.ts";
import type { TxnRuntime } from "../runtime.ts";
import type { ApplyQueue } from "./apply-queue.ts";

/** The cards that a pass takes up, oldest first. Those whose target is busy wait for the next: slow work must not pile up. */
export function dueCards(runtime: TxnRuntime, queue: ApplyQueue, now: string): ApprovalItem[] {
  return runtime.store
    .listApprovals({ state: APPROVED_APPROVAL_STATES, kind: EXECUTABLE_KINDS })
    .filter((item) => !runtime.opts.timedElsewhere?.(item) && mayApply(runtime, item, { now }))
    .filter((item) => {
      const change = linkedChange(runtime, item);
      return !queue.isBusy(change ? applyKeyOf(change) : draftKeyOf(item));
    });
}
