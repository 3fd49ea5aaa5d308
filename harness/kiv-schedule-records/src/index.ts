export {
  createAfterScheduleRecord,
  createAtScheduleRecord,
  createCronScheduleRecord,
  createDailyScheduleRecord,
  createEveryScheduleRecord,
  createRRuleScheduleRecord,
  createWeeklyScheduleRecord,
  type RRuleChange,
  updateRRuleScheduleRecord,
} from "./builders.ts";
export { decodeScheduleRecord } from "./decode-record.ts";
export {
  appendDelivery,
  deliveryHistoryPage,
  type DeliveryRetention,
  type HistoryPage,
  type HistoryRequest,
} from "./delivery-history.ts";
export { invalidRule, type ScheduleInputCode, ScheduleInputError, ScheduleLogError } from "./errors.ts";
export { resolveEveryOccurrence, resolveRecurringOccurrence } from "./occurrence.ts";
export {
  type AfterScheduleRecord,
  type AtScheduleRecord,
  type CronScheduleRecord,
  type DailyScheduleRecord,
  type EveryScheduleRecord,
  isRecurring,
  MIN_EVERY_SECONDS,
  type RecurringScheduleRecord,
  type RRuleScheduleRecord,
  ScheduleId,
  type ScheduleRecord,
  type WeeklyScheduleRecord,
} from "./record.ts";
export {
  formatScheduleLocalTime,
  type Reminder,
  renderRecurringReminderBatchFraming,
  renderReminderFraming,
} from "./rendering.ts";
export { revisedTask, type SchedulePatch, updateScheduleRecord } from "./revision.ts";
export { normalizeWeekdays, parseAtInput, parseCronInput, parseDailyInput, parseWeeklyInput } from "./selectors.ts";
export { scheduleTaskSchema } from "./task-schema.ts";
export {
  type DeliveryEntry,
  type DeliveryHistory,
  type DeliveryReceipt,
  involvedSessions,
  nextUpdatedAt,
  type PendingDelivery,
  type ScheduleTarget,
  type ScheduleTask,
  type SessionCreation,
} from "./task.ts";
export { scheduleTitle } from "./texts.ts";
export { createScheduleRecord, normalizedTiming, type TimingInput, timingOf, validateTiming } from "./timing.ts";
