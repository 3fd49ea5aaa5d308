import { createApprovalBus, type ApprovalBus } from "./approval-bus.ts";
import { createChangeLedger, type ChangeLedger } from "./change-ledger.ts";
import { Executor } from "./executor.ts";
import type { TxnOptions } from "./ports.ts";
import { TxnRuntime } from "./runtime.ts";

export interface Txn {
  approvals: ApprovalBus;
  ledger: ChangeLedger;
  executor: Executor;
  runtime: TxnRuntime;
}

/** The one road by which anything reaches the outside: proposed on a card, decided, and applied once. */
export function createTxn(options: TxnOptions): Txn {
  const runtime = new TxnRuntime(options);
  const executor = new Executor(runtime);
  runtime.applier = ({ id }) => executor.applyApproval(id);
  return { approvals: createApprovalBus(runtime), ledger: createChangeLedger(runtime), executor, runtime };
}
