import type { ChangeRecord, ExecutionResult } from "@plenvaro/contracts";
import type { ChangeReference } from "@plenvaro/contracts/cards";
import type { CurrentFacts, ExecutionOptions } from "@plenvaro/txn";
import type { CardShape } from "./execution/card-shapes.ts";
import type { DraftCoverage } from "./outward/draft-coverage.ts";

export interface ExecutorSpec {
  id: string;
  /** "verified": it reads the platform back after applying. "local": the change stays inside the system. */
  readback: "verified" | "unverified" | "local";
  /** The change stays inside the system although its readback is not "local", so the halt "outbound" lets it pass. */
  staysInside?: boolean;
}

/** What is known of a kind of change without loading its feature. */
export interface ChangeKind {
  spec: ExecutorSpec;
  /** False for a change of this kind that the executor can't carry out. Without it, it carries out all. */
  covers?(change: ChangeReference): boolean;
  /** Such a change counts as acting outside, whatever its spec says. */
  movesMoney?: boolean;
  /** The forms that its cards take. The first that fits a change is its shape. */
  shapes?: readonly CardShape[];
  /** For a kind whose text leaves the house: its cards get the outward check. */
  draft?: DraftCoverage;
}

/** How a feature carries out the approved changes of one kind. */
export interface ChangeExecutor<Module> extends ChangeKind {
  currentOf(module: Module, change: ChangeRecord): CurrentFacts | Promise<CurrentFacts>;
  /** A refusal is returned as failed. A throw counts as unknown. */
  apply(module: Module, change: ChangeRecord, options: ExecutionOptions): Promise<ExecutionResult>;
}

/** By the name of the kind. */
export type ChangeKinds = ReadonlyMap<string, ChangeKind>;
