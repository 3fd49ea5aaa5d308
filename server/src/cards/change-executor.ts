import type { ChangeRecord, ExecutionResult } from "@plenvaro/contracts";
import type { CurrentFacts, ExecutionOptions } from "@plenvaro/txn";

export interface ExecutorSpec {
  id: string;
  /** "verified": it reads the platform back after applying. "local": the change stays inside the system. */
  readback: "verified" | "unverified" | "local";
}

/** How a feature carries out the approved changes of one kind. */
export interface ChangeExecutor<Module> {
  spec: ExecutorSpec;
  currentOf(module: Module, change: ChangeRecord): CurrentFacts | Promise<CurrentFacts>;
  /** A refusal is returned as failed. A throw counts as unknown. */
  apply(module: Module, change: ChangeRecord, options: ExecutionOptions): Promise<ExecutionResult>;
}
