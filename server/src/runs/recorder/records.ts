import type { SayDoMismatch } from "@plenvaro/contracts/text";
import type { SelfCheckOutcome } from "@plenvaro/stand-ins/direct";
import type { HarnessErrorKind } from "./error-kinds.ts";

export type RunOutcome = "running" | "completed" | "failed" | "budget_exhausted" | "cancelled";

export interface RecordedRun {
  run_id: string;
  role_id: string;
  app_version: string;
  started_at: string;
  outcome: RunOutcome;
  /** Empty while the run goes on. */
  stop_reason: string;
  /** It made a card, or cards of earlier turns count for it. */
  cards: boolean;
  /** The budget that ran out. The run still wraps up after that. */
  exhausted?: string;
}

/** One answer of the model. */
export interface RecordedStep {
  id: string;
  run_id: string;
  /** From 1. */
  step: number;
  input_tokens: number;
  cached_tokens: number;
}

export interface RecordedCall {
  id: string;
  run_id: string;
  /** The model's, which some providers use again in a later step. */
  call_id: string;
  tool: string;
  /** "pending", "ok", or how it failed. */
  status: string;
  error_kind?: HarnessErrorKind;
  /** For a call that returned "ok" with a result that says otherwise: "failed" or "needs_user". */
  soft_kind?: string;
}

/** What an incident is about. */
export type Finding = { detail: string } & (
  | { kind: "say_do_mismatch"; say_do: SayDoMismatch }
  | { kind: "say_do_selfcheck"; self_check: { outcome: SelfCheckOutcome; said: string } }
);

export type Incident = Finding & {
  id: string;
  run_id: string;
  at: string;
  /** The last step before it. */
  step?: number;
};
