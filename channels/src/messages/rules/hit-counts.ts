/*
 * Counts a rule's hits per UTC day over a sliding window. Both recorders go through withHit, which
 * returns a copy without the days that have left the window, or the rule itself when the hit is
 * too old to count.
 */
import { DAY_MS } from "@plenvaro/contracts/durations";

export const MESSAGE_RULE_TRIAL_DAYS = 30;
export const SENDER_RULE_HIT_WINDOW_DAYS = 30;

export interface HitCounts {
  /** By the day in UTC, such as "2026-03-01". */
  hit_days?: Record<string, number>;
  last_hit_at?: string;
}

export function recordMessageRuleHit<Rule extends HitCounts>(rule: Rule, at: string, now: string): Rule {
  return withHit(rule, at, now, MESSAGE_RULE_TRIAL_DAYS);
}

export function recordSenderRuleHit<Rule extends HitCounts>(rule: Rule, at: string, now: string): Rule {
  return withHit(rule, at, now, SENDER_RULE_HIT_WINDOW_DAYS);
}

function withHit<Rule extends HitCounts>(rule: Rule, at: string, now: string, windowDays: number): Rule {
  const nowMs = Date.parse(now);
  // A time that is later than now or unreadable counts as now.
  const hitMs = Date.parse(at) < nowMs ? Date.parse(at) : nowMs;
  if (nowMs - hitMs >= windowDays * DAY_MS) return rule;
  // Today is one of the days: 30 days up to 2026-03-30 start at 2026-03-01.
  const firstDay = dayOf(nowMs - (windowDays - 1) * DAY_MS);
  const kept = Object.entries(rule.hit_days ?? {}).filter(([day, count]) => day >= firstDay && count > 0);
  const hit_days = Object.fromEntries(kept);
  hit_days[dayOf(hitMs)] = (hit_days[dayOf(hitMs)] ?? 0) + 1;
  // Hits may come out of order, and an older one mustn't move last_hit_at back.
  const hasLaterHit = Date.parse(rule.last_hit_at ?? "") >= hitMs;
  return { ...rule, hit_days, last_hit_at: hasLaterHit ? rule.last_hit_at : new Date(hitMs).toISOString() };
}

function dayOf(ms: number): string {
  return new Date(ms).toISOString().slice(0, 10);
}
