/*
 * Turns the timing that a tool call gives into a schedule record, and the record into the trigger
 * that the scheduler keeps. `officialRecord` fills in the zones, insists on a single selector and
 * lets the library build the record, rethrowing what the builders throw as
 * `OfficialScheduleError`. `triggerOf` then stores a recurring record whole, and `readRecord`
 * takes it back out when the next occurrence is needed.
 */
import type { JsonObject, JsonValue } from "@plenvaro/contracts";
import type { Trigger } from "@plenvaro/schedule/scheduling";
import {
  createRRuleScheduleRecord,
  createScheduleRecord,
  isRecurring,
  ScheduleId,
  ScheduleInputError,
  type ScheduleInputCode,
  type ScheduleRecord,
} from "@quorvane-ai/kiv-schedule-records";
import { withDtstart } from "./rrule-text.ts";
import { withZone } from "./zones.ts";

export type OfficialScheduleCode = ScheduleInputCode | "invalid_selector" | "internal_error";

/** Its code and message go to the model as they are. */
export class OfficialScheduleError extends Error {
  override readonly name = "OfficialScheduleError";
  readonly code: OfficialScheduleCode;

  constructor(code: OfficialScheduleCode, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }

  /**
   * An error that already has its code passes through unchanged. Anything unknown gets a fixed
   * message, and the real error stays reachable as `cause`.
   */
  static from(cause: unknown): OfficialScheduleError {
    if (cause instanceof OfficialScheduleError) return cause;
    if (cause instanceof ScheduleInputError) return new OfficialScheduleError(cause.code, cause.message, { cause });
    return new OfficialScheduleError("internal_error", "The schedule operation failed.", { cause });
  }
}

export interface RecordInput {
  id: string;
  title: string;
  prompt: string;
  /** Holds one selector or `rrule`. Its other members are not read. */
  selector: JsonObject;
  companyZone: string;
  nowMs: number;
}

/**
 * The keys are the names in a call's input, the values the record library's kinds. They differ for
 * `after_seconds` and `every_seconds`.
 */
const KIND_OF_SELECTOR = {
  after_seconds: "after",
  at: "at",
  every_seconds: "every",
  daily: "daily",
  weekly: "weekly",
  cron: "cron",
  rrule: "rrule",
};

const ONE_SELECTOR =
  "schedule_create requires exactly one of after_seconds, at, every_seconds, daily, weekly, or cron.";

/** Models send null for what they mean to leave out. */
export function selectorsIn(input: JsonObject): { name: string; kind: string; value: JsonValue }[] {
  return Object.entries(KIND_OF_SELECTOR).flatMap(([name, kind]) => {
    const value = input[name] ?? null;
    return value === null ? [] : [{ name, kind, value }];
  });
}

export function officialRecord({ id, title, prompt, selector, companyZone, nowMs }: RecordInput): ScheduleRecord {
  // Taking two entries is enough to tell none, one and several apart: `daily` together with `cron`
  // fills `second` and is refused.
  const [only, second] = selectorsIn(withZone(selector, companyZone));
  if (!only || second) throw new OfficialScheduleError("invalid_selector", ONE_SELECTOR);
  const { name, kind, value } = only;
  try {
    if (kind === "rrule" && typeof value === "string") {
      // The start line has to be added before the record is built, since the builder gets nothing
      // but the finished text and the current time.
      return createRRuleScheduleRecord(ScheduleId(id), title, prompt, withDtstart(value, companyZone, nowMs), nowMs);
    }
    // `after_seconds: 600` becomes `{ kind: "after", after_seconds: 600 }`.
    return createScheduleRecord(ScheduleId(id), title, prompt, { kind, [name]: value }, nowMs);
  } catch (error) {
    throw OfficialScheduleError.from(error);
  }
}

export function triggerOf(record: ScheduleRecord): Trigger {
  // A one-off keeps nothing but its instant here, so its record can't be read back from the
  // trigger.
  return isRecurring(record) ? { kind: "rule", rule: storedRecord(record) } : { kind: "once", at: record.scheduledAt };
}

export function storedRecord(record: ScheduleRecord): JsonObject {
  return record as unknown as JsonObject;
}

/** For what `storedRecord` gave. No request can write a task's record or its rule. */
export function readRecord(stored: JsonValue | undefined): ScheduleRecord {
  return stored as unknown as ScheduleRecord;
}
