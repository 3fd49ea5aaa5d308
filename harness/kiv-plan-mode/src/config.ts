/*
 * Checks the plugin's settings and returns a fresh object holding only the section.
 */
import { isRecord } from "@quorvane-ai/kiv-util-values";

export interface PlanModeConfig {
  /** What the system prompt says while a session is in plan mode. */
  readonly section: string;
}

export function resolveConfig(config: unknown): PlanModeConfig {
  // Anything but a record is treated as empty, so it fails at the check for `section`. The
  // remaining keys are kept to be named in the error.
  const { section, ...others } = isRecord(config) ? config : {};
  if (typeof section !== "string") throw new TypeError("PlanModeConfig needs a string `section`");
  if (section.trim() === "") throw new TypeError("PlanModeConfig needs a non-empty `section`");
  const unknown = Object.keys(others);
  if (unknown.length > 0) {
    throw new TypeError(`PlanModeConfig has unknown key(s) ${unknown.join(", ")} — config is { section }`);
  }
  return { section };
}
