import type { Environment } from "../assembly/server.ts";

export const AUTOMATION_HANDLER = "automation.prompt";

/** How many runs the automations of one position may start in a day. */
export const DAILY_LIMITS = { fires_per_day: 48 };

export function areAutomationsOn(env: Environment): boolean {
  return env.PLENVARO_AUTOMATIONS?.trim().toLowerCase() !== "off";
}
