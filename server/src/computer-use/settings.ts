/*
 * Reads the stored computer-use settings: anything but a version 1 record is refused, while
 * unusable values inside one fall back to harmless ones.
 */
import type { ComputerUseSettings } from "@plenvaro/api/routes/computer/computer-use";
import type { JsonFileForm } from "@plenvaro/core";
import { isRecord } from "@quorvane-ai/kiv-util-values";

const DEFAULT: ComputerUseSettings = { enabled: false, roles: [], minutes: 10 };
const MOST_MINUTES = 60;

export const SETTINGS_FORM: JsonFileForm<{ version: 1; settings: ComputerUseSettings }> = {
  initial: { version: 1, settings: DEFAULT },
  parse(json) {
    if (!isRecord(json) || json.version !== 1) throw new Error("not a file of computer-use settings");
    const { enabled, roles, minutes } = isRecord(json.settings) ? json.settings : {};
    const named = Array.isArray(roles) ? roles.filter((role) => typeof role === "string") : [];
    // Only a literal true switches the feature on; 1 or "true" leaves it off.
    return { version: 1, settings: { enabled: enabled === true, roles: named, minutes: clampMinutes(minutes) } };
  },
};

export function clampMinutes(minutes: unknown, otherwise = DEFAULT.minutes): number {
  // Rounds before limiting to 1 to 60: 0.4 gives 1, 7.6 gives 8 and 500 gives 60. NaN, infinities
  // and values that aren't numbers give the fallback.
  if (typeof minutes !== "number" || !Number.isFinite(minutes)) return otherwise;
  return Math.min(Math.max(Math.round(minutes), 1), MOST_MINUTES);
}
