import { StandInError } from "../stand-in-error.ts";

/** A simulated approver. */
export interface ActorSpec {
  /** Whose decisions it takes. */
  person_id: string;
  policy: ActorPolicy;
  /** Patterns that reject a card whatever the policy. */
  reject_rules?: readonly string[];
  /** How long it takes over a card, in place of the policy's own. */
  latency?: LatencyRange;
}

export type ActorPolicy = BasePolicy | { kind: "slow"; latency_ms: LatencyRange; base?: BasePolicy };

type BasePolicy =
  | { kind: "always_approve" }
  /** The chance in percent that it edits what it approves. */
  | { kind: "edit_pct"; pct: number }
  /** Approves what holds none of the patterns. */
  | { kind: "reject_rules"; patterns: readonly string[] };

/** In milliseconds. */
export interface LatencyRange {
  min: number;
  max: number;
}

/** From 0 up to 1. */
export type Random = () => number;

/** Who approves at once, or slowly: how it decides in the end. */
export function basePolicyOf({ policy }: Pick<ActorSpec, "policy">): BasePolicy {
  return policy.kind === "slow" ? (policy.base ?? { kind: "always_approve" }) : policy;
}

/** In whole milliseconds. */
export function sampleLatency({ policy, latency }: ActorSpec, random: Random): number {
  const range = latency ?? (policy.kind === "slow" ? policy.latency_ms : undefined);
  if (!range) return 0;
  const { min, max } = range;
  if (max < min) throw new StandInError("invalid_input", "latency 范围非法（max < min）", { min, max });
  return Math.round(min + random() * (max - min));
}
