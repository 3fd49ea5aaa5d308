/*
 * Holds the default working hours and turns unchecked input into a complete `WorkHours`.
 */
import { isRecord } from "@quorvane-ai/kiv-util-values";

export interface WorkHours {
  /** Minutes after local midnight. */
  start_min: number;
  end_min: number;
  weekends: boolean;
  /** Kept free before and after a live event. */
  live_buffer_min: number;
  avoid_lunch: boolean;
}

export const SLOT_STEP_MINUTES = 30;

export const DEFAULT_WORK_HOURS: Readonly<WorkHours> = {
  start_min: 9 * 60,
  end_min: 18 * 60,
  weekends: false,
  live_buffer_min: 30,
  avoid_lunch: true,
};

/** Takes anything. Each member that is of no use falls back to its default. */
export function normalizeWorkHours(raw: unknown): WorkHours {
  const hours = isRecord(raw) ? raw : {};
  const usual = DEFAULT_WORK_HOURS;
  const start_min = minutesOf(hours.start_min, 1440, SLOT_STEP_MINUTES) ?? usual.start_min;
  const end_min = minutesOf(hours.end_min, 1440, SLOT_STEP_MINUTES) ?? usual.end_min;
  // Start and end count only as a pair: a start of 1200 with no end meets the default end of 1080,
  // which is not later, so both fall back to 540 and 1080.
  return {
    ...usual,
    ...(end_min > start_min && { start_min, end_min }),
    weekends: typeof hours.weekends === "boolean" ? hours.weekends : usual.weekends,
    live_buffer_min: minutesOf(hours.live_buffer_min, 120, 1) ?? usual.live_buffer_min,
    avoid_lunch: typeof hours.avoid_lunch === "boolean" ? hours.avoid_lunch : usual.avoid_lunch,
  };
}

/**
 * Refuses instead of rounding: 545 with a step of 30 gives undefined. Zero is a valid result, so
 * callers need `??` and not `||`.
 */
function minutesOf(value: unknown, most: number, step: number): number | undefined {
  return typeof value === "number" && value >= 0 && value <= most && value % step === 0 ? value : undefined;
}
