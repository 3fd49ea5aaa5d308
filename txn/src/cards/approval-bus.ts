/*
 * Gathers the operations on approval cards into one record whose functions no longer ask for the
 * runtime. The work is done in the imported modules, and this code only fixes their first
 * argument. All members share the one runtime passed to createApprovalBus, and none uses "this",
 * so each can be handed on by itself.
 */
import type { ApprovalInput, ApprovalItem } from "@plenvaro/contracts";
import { cacheTranslation, linkSuperseded, setReviseNotes } from "./card-notes.ts";
import { expire, expireNow, retime, withdraw } from "./closing.ts";
import { decide, decideBatch } from "./deciding.ts";
import { escalate, reroute } from "./escalating.ts";
import { abandonApply, retryApply } from "../execution/failed-applies.ts";
import { create } from "./proposing.ts";
import { claim, queue, release } from "./queue.ts";
import { amend } from "./revising.ts";
import type { TxnRuntime } from "../runtime.ts";
import { annotate, reopen, unapprove, unapproveUntil, undoable } from "./undoing.ts";

/**
 * Derived from the record below, so adding or removing an operation there changes this type too.
 */
export type ApprovalBusImpl = ReturnType<typeof createApprovalBus>;

/** Everything that can be done with an approval card. A plain record, so that others can stand in for a part of it. */
export function createApprovalBus(runtime: TxnRuntime) {
  // Drops the first parameter and keeps the types of the others: setReviseNotes(runtime, id,
  // notes) becomes setReviseNotes(id, notes). An operation has to take the runtime first to fit.
  const bound =
    <Args extends unknown[], Result>(operation: (runtime: TxnRuntime, ...args: Args) => Result) =>
    (...args: Args): Result =>
      operation(runtime, ...args);
  return {
    // Reads the store directly and gives undefined for an unknown id, so callers must handle a
    // missing card themselves.
    get: (id: string): ApprovalItem | undefined => runtime.store.getApproval(id),
    create: (input: ApprovalInput): Promise<ApprovalItem> => create(runtime, input),
    queue: bound(queue),
    claim: bound(claim),
    release: bound(release),
    decide: bound(decide),
    decideBatch: bound(decideBatch),
    amend: bound(amend),
    linkSuperseded: bound(linkSuperseded),
    setReviseNotes: bound(setReviseNotes),
    cacheTranslation: bound(cacheTranslation),
    withdraw: bound(withdraw),
    retime: bound(retime),
    expire: bound(expire),
    expireNow: bound(expireNow),
    escalate: bound(escalate),
    reroute: bound(reroute),
    undoable: bound(undoable),
    unapproveUntil: bound(unapproveUntil),
    reopen: bound(reopen),
    unapprove: bound(unapprove),
    annotate: bound(annotate),
    retryApply: bound(retryApply),
    abandonApply: bound(abandonApply),
  };
}
