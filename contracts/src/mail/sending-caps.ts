import { DAY_MS } from "../durations.ts";
import { numberOf, recordOf, textsOf, timeOf } from "../text/lenient.ts";

export interface OutreachQuota {
  cap: number;
  sent_today: number;
  remaining: number;
  allowed: boolean;
}

export interface WarmupPolicy {
  cap_new: number;
  cap_warmed: number;
  warmup_days: number;
}

export const DEFAULT_WARMUP: Readonly<WarmupPolicy> = { cap_new: 20, cap_warmed: 50, warmup_days: 14 };

export interface WarmupInput {
  policy?: Partial<WarmupPolicy>;
  first_sent_at?: string;
  /** The person says that the mailbox has long been in normal use. */
  established?: boolean;
  now: string;
}

export interface WarmupCap {
  cap: number;
  warming: boolean;
  /** While warming: when the mailbox will count as warmed. */
  warm_from?: string;
}

/** What is left of a mailbox's cap in the 24 hours up to `now`. Without a readable `now` every send counts. */
export function outreachQuota(input: { cap: number; sent_at: readonly string[]; now: string }): OutreachQuota {
  const given = recordOf(input);
  const cap = numberOf(given.cap) ?? 0;
  const now = timeOf(given.now);
  const sent_today = textsOf(given.sent_at)
    .map(timeOf)
    .filter((at) => !Number.isNaN(at) && (Number.isNaN(now) || (at > now - DAY_MS && at <= now))).length;
  const remaining = Math.max(0, cap - sent_today);
  return { cap, sent_today, remaining, allowed: remaining > 0 };
}

/** A mailbox's daily cap. Providers take a young mailbox that sends much for a spammer. */
export function warmupCap(input: WarmupInput): WarmupCap {
  const { policy, first_sent_at, established, now } = recordOf(input);
  const setting = (key: keyof WarmupPolicy) => numberOf(recordOf(policy)[key]) ?? DEFAULT_WARMUP[key];
  const at = timeOf(now);
  const end = new Date((numberOf(timeOf(first_sent_at)) ?? at) + setting("warmup_days") * DAY_MS);
  if (established === true || at >= end.getTime()) return { cap: setting("cap_warmed"), warming: false };
  return {
    cap: setting("cap_new"),
    warming: true,
    ...(!Number.isNaN(end.getTime()) && { warm_from: end.toISOString() }),
  };
}
