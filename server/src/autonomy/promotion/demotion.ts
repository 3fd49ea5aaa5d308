/*
 * Demotes a tag in the ledger, then reports it as an event and as a signal, where the caller
 * supplied those hooks.
 */
import type { EventInput } from "@plenvaro/contracts";
import type { AutonomyTagLedger } from "../ledger/ledger.ts";
import type { TagPolicy } from "../ledger/records.ts";
import type { Demotion } from "../ledger/tag-policies.ts";

export interface DemotionDeps {
  ledger: AutonomyTagLedger;
  appendEvent?(event: EventInput): unknown;
  onHighPrioritySignal?(demotion: Demotion): void;
}

/** Without `by`, it is the circuit breaker's doing. The demotion holds even when telling of it fails. */
export function demoteTagWithAudit(deps: DemotionDeps, demotion: Demotion): TagPolicy {
  const { workspace_id, role_id, tag_key, reason, at, by } = demotion;
  // The ledger's transaction is over before either hook runs. An error from appendEvent still
  // reaches the caller, and the signal is then not sent. Ancestors demoted along with the tag get
  // no event of their own.
  const policy = deps.ledger.demoteTag(demotion);
  deps.appendEvent?.({
    schema_version: 1,
    workspace_id,
    type: "autonomy.tag_demoted",
    actor: by === undefined ? { kind: "system", id: "autonomy_circuit_breaker" } : { kind: "person", id: by },
    subject: { type: "role", id: `${role_id}:${tag_key}` },
    correlation: { trace_id: `tr_autonomy_demote_${at}` },
    payload: { role_id, tag_key, reason, cooldown_until: policy.cooldown_until },
  });
  deps.onHighPrioritySignal?.(demotion);
  return policy;
}
