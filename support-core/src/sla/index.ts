export type { SupportCalendar } from "./calendar.ts";
export { DEFAULT_SLA_TARGETS, SLA_CRITICAL_MINUTES, type SlaTargets, targetsFor } from "./targets.ts";
export { addWorkingMinutes, isWorking } from "./working-time.ts";
