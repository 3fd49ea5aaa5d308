import { CARD_EXPIRY_BUILTIN } from "@plenvaro/contracts";
import { DAY_MS } from "@plenvaro/contracts/durations";

export interface TxnPolicy {
  /** Part of what a person approves: a new version of the executor asks again. */
  executor_version: string;
  executor_id: string;
  /** How long an approval can be taken back. */
  cancel_window_sec: number;
  /** How long a crashed executor can keep others off its target. */
  apply_lease_ms: number;
  /** How long what reaches the outside may take to answer, before its outcome counts as unknown. */
  answer_timeout_ms: number;
  /** How many cards are applied at the same time, which is also how many a crash can leave unknown. */
  max_concurrent_applies: number;
  /** How many passes try a card that fails before anything was attempted. */
  max_preflight_tries: number;
  /** How far back the changes of a target are added up. */
  cumulative_window_days: number;
  /** The working hours and days of the people who decide, as minutes east of UTC. */
  tz_offset_minutes: number;
  /** The share of cards that a mandate could approve and a person looks at all the same. */
  sampling_share: number;
  expiry_days: Readonly<Record<string, number>>;
  /** For kinds that `expiry_days` doesn't name. */
  default_expiry_days: number;
}

export const DEFAULT_POLICY: TxnPolicy = {
  executor_version: "1",
  executor_id: "executor",
  cancel_window_sec: 120,
  apply_lease_ms: 120_000,
  answer_timeout_ms: 1_800_000,
  max_concurrent_applies: 8,
  max_preflight_tries: 5,
  cumulative_window_days: 7,
  tz_offset_minutes: 480,
  sampling_share: 0,
  expiry_days: CARD_EXPIRY_BUILTIN,
  default_expiry_days: 7,
};

/** When a card of this kind expires, if nobody has set another time. */
export function expiryFor(policy: TxnPolicy, kind: string, createdAt: string): string {
  const days = policy.expiry_days[kind] ?? policy.default_expiry_days;
  return new Date(Date.parse(createdAt) + days * DAY_MS).toISOString();
}
