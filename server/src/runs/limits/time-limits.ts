/*
 * Keeps the server's time limits for runs in a JSON file and works out which limits hold for one
 * run. `normalizeRunLimits` checks what is read from the file or written to it, while
 * `resolveRunTimeLimits` puts a role's thresholds before the settings. Both build their result
 * through `limitsBy`, so the idle limit never exceeds the longest duration.
 */
import type { RunTimeLimits } from "@plenvaro/api";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { FileOwner } from "../../assembly/server.ts";

export const RUN_LIMITS_FILE = "run-limits.json";

export const DEFAULT_RUN_TIME_LIMITS: RunTimeLimits = { idle_timeout_seconds: 300, max_duration_seconds: 1800 };

const RANGES = {
  idle_timeout_seconds: { least: 60, most: 1800 },
  max_duration_seconds: { least: 300, most: 7200 },
} satisfies Record<keyof RunTimeLimits, object>;

export interface RunLimitsSettings {
  get(): RunTimeLimits;
  /** Gives what was stored. */
  set(next: Partial<RunTimeLimits>): RunTimeLimits;
}

export function createRunLimitsSettings(files: FileOwner): RunLimitsSettings {
  const file = files.openJsonFile(RUN_LIMITS_FILE, { initial: DEFAULT_RUN_TIME_LIMITS, parse: normalizeRunLimits });
  // A copy, so that a caller who changes it doesn't touch what the file gave.
  const get = () => ({ ...file.read() });
  return {
    get,
    // A limit that `next` leaves out is stored as its default, like one outside its range.
    set(next) {
      file.write(normalizeRunLimits(next));
      return get();
    },
  };
}

/** A value outside its range takes the default. */
export function normalizeRunLimits(input: unknown): RunTimeLimits {
  return limitsBy((name) => {
    const seconds = isRecord(input) ? input[name] : undefined;
    const { least, most } = RANGES[name];
    // It isn't moved to the nearest bound: an idle limit of 30 becomes 300, and not 60.
    return isWholeSeconds(seconds) && seconds >= least && seconds <= most ? seconds : DEFAULT_RUN_TIME_LIMITS[name];
  });
}

/** A role's own thresholds, which are named like the limits with "run_" in front, hold over the server's settings. */
export function resolveRunTimeLimits(sources: {
  thresholds?: Readonly<Record<string, number>>;
  settings?: Partial<RunTimeLimits>;
}): RunTimeLimits {
  return limitsBy((name) => {
    // The first positive whole number wins, so a threshold of 0 or 2.5 is passed over for the
    // setting.
    const seconds = [sources.thresholds?.[`run_${name}`], sources.settings?.[name]].find(isWholeSeconds);
    // Only the upper bound holds here. A threshold of 10 seconds stays, while a duration of 9000
    // is cut to 7200.
    return Math.min(seconds ?? DEFAULT_RUN_TIME_LIMITS[name], RANGES[name].most);
  });
}

/**
 * The duration is settled first because it caps the idle limit: with 1800 idle and a duration of
 * 600, both are 600.
 */
function limitsBy(secondsOf: (name: keyof RunTimeLimits) => number): RunTimeLimits {
  const max_duration_seconds = secondsOf("max_duration_seconds");
  const idle_timeout_seconds = Math.min(secondsOf("idle_timeout_seconds"), max_duration_seconds);
  return { idle_timeout_seconds, max_duration_seconds };
}

function isWholeSeconds(value: unknown): value is number {
  return typeof value === "number" && Number.isInteger(value) && value > 0;
}
