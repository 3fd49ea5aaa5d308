/*
 * Works out when a trigger fires: firstFireAt for a new or replaced trigger, nextFireAt for the
 * time after a given moment, and latestMissed by repeating nextFireAt. An undefined result means
 * that no time is set.
 */
import type { JsonObject } from "@plenvaro/contracts";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { nextCronAfter } from "../cron.ts";
import { instantOf, isoOf } from "../instants.ts";
import { invalid, ScheduleError } from "../schedule-error.ts";
import type { Trigger } from "./task.ts";

/** The fire times of "rule" triggers. */
export interface RulesPort {
  first(rule: JsonObject, nowMs: number): string | undefined;
  next(rule: JsonObject, afterMs: number): string | undefined;
}

const MOST_MISSED_STEPS = 100_000;

/** Also checks the trigger. */
export function firstFireAt(trigger: Trigger, nowMs: number, rules: RulesPort | undefined): string | undefined {
  switch (trigger.kind) {
    case "once":
      // A time already past isn't refused here.
      return isoOf(instantOf(trigger.at, "once 的 at"));
    case "interval": {
      const { every_ms, from } = trigger;
      if (!Number.isSafeInteger(every_ms) || every_ms < MINUTE_MS) {
        throw invalid(`interval 的 every_ms 必须是 ≥ 1 分钟的整数毫秒：${every_ms}`);
      }
      // A given start is used as it is; otherwise the first fire is one full interval away.
      return isoOf(from === undefined ? nowMs + every_ms : instantOf(from, "interval 的 from"));
    }
    case "rule":
      return needRules(rules).first(trigger.rule, nowMs);
    default:
      return nextFireAt(trigger, nowMs, rules);
  }
}

export function nextFireAt(trigger: Trigger, afterMs: number, rules: RulesPort | undefined): string | undefined {
  switch (trigger.kind) {
    case "interval":
      // Counted from whatever moment the caller passes, not from a fixed grid.
      return isoOf(afterMs + trigger.every_ms);
    case "cron":
      return isoOf(nextCronAfter(trigger.expr, afterMs, trigger.tz));
    case "rule":
      return needRules(rules).next(trigger.rule, afterMs);
    default:
      return undefined;
  }
}

/** The last occurrence up to now, beginning with the one at `missedAt`. */
export function latestMissed(trigger: Trigger, missedAt: string, nowMs: number, rules: RulesPort | undefined): string {
  let latest = missedAt;
  // The bound keeps a long gap from looping on: at one-minute steps it covers about 69 days, and
  // beyond that an earlier occurrence is returned.
  for (let step = 0; step < MOST_MISSED_STEPS; step += 1) {
    const next = nextFireAt(trigger, Date.parse(latest), rules);
    // An occurrence exactly at now still counts as missed.
    if (next === undefined || Date.parse(next) > nowMs) break;
    latest = next;
  }
  return latest;
}

function needRules(rules: RulesPort | undefined): RulesPort {
  if (!rules) throw new ScheduleError("not_implemented", "这个进程算不了按规则定的时间");
  return rules;
}
