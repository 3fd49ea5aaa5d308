import { createApprovalBus, type ApprovalBusImpl } from "./cards/approval-bus.ts";
import { createChangeLedger, type ChangeLedgerImpl } from "./changes/change-ledger.ts";
import { Executor } from "./execution/executor.ts";
import type { TxnOptions } from "./ports.ts";
import { TxnRuntime } from "./runtime.ts";

export interface Txn {
  approvals: ApprovalBusImpl;
  ledger: ChangeLedgerImpl;
  executor: Executor;
  runtime: TxnRuntime;
}

/**
 * The one road by which anything reaches the outside:
 *
 * 1. It is proposed. `cards/proposing.ts` checks it and makes a card of it, or a new version of the open card with the same key
 *    (`revising.ts`). A change to a record is stored first, within its mandate's limits (`changes/`).
 * 2. It is decided: by the mandate at once (`auto-approval.ts`), or by a person to whom `routing.ts` hands the card
 *    (`deciding.ts`). Cards that nobody decides go on to others (`escalating.ts`) or are closed (`closing.ts`).
 * 3. It waits while the approval can be taken back (`card-lifetime.ts`, `undoing.ts`).
 * 4. It is applied, by the `Executor`: `execution/draft-execution.ts` sends a message, `change-execution.ts` carries out a change.
 *    Both test that it still is what was approved, and book what came of it. People deal with failures
 *    (`failed-applies.ts`).
 *
 * Every step is one `commit` of the runtime, which keeps its events in the outbox until the sink has taken them.
 */
export function createTxn(options: TxnOptions): Txn {
  const runtime = new TxnRuntime(options);
  const executor = new Executor(runtime);
  runtime.applier = ({ id }) => executor.applyApproval(id);
  return { approvals: createApprovalBus(runtime), ledger: createChangeLedger(runtime), executor, runtime };
}
