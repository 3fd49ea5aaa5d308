import {
  defaultLogRedactor,
  type ApplyAttempt,
  type ApplyRecord,
  type ApprovalItem,
  type ExecutionResult,
} from "@plenvaro/contracts";
import { aboutCard } from "../announcing.ts";
import { updateCard } from "../cards/cards.ts";
import type { Announce, TxnRuntime } from "../runtime.ts";

/** Who tried, when, and under which key. */
export type AttemptFacts = Pick<ApplyAttempt, "at" | "by_executor" | "idempotency_key">;

export function attemptFacts(runtime: TxnRuntime, idempotency_key: string): AttemptFacts {
  return { at: runtime.now(), by_executor: runtime.policy.executor_id, idempotency_key };
}

/** Ends the applying of a card. Without a result it ended before anything was tried. */
export function recordApply(
  runtime: TxnRuntime,
  announce: Announce,
  item: ApprovalItem,
  facts?: AttemptFacts,
  result?: ExecutionResult,
): ApprovalItem {
  const state = result?.status === "ok" ? "applied" : "apply_failed";
  const apply = facts && result ? withAttempt(item.apply, facts, result) : item.apply;
  const attempt = apply?.attempts.at(-1);
  announce(`approval.${state}`, {
    ...aboutCard(item),
    actor: { kind: "system", id: runtime.policy.executor_id },
    // What a target answers can quote the address or the key that it was asked with.
    payload: { result: attempt?.result ?? null, error: attempt?.error ? defaultLogRedactor(attempt.error) : null },
  });
  return updateCard(runtime, item, { state, apply });
}

function withAttempt(record: ApplyRecord | undefined, facts: AttemptFacts, result: ExecutionResult): ApplyRecord {
  const { status, execution_id } = result;
  const error = status === "ok" ? undefined : result.error?.message;
  const attempts = [...(record?.attempts ?? []), { ...facts, result: status, error, execution_id }];
  return status === "ok"
    ? { attempts, execution_id, outcome_ref: result.outcome_ref, readback: result.readback }
    : { attempts, execution_id, not_wired: result.not_wired };
}
