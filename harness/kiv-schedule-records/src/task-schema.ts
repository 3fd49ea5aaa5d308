/*
 * Checks a stored task before the program uses it. Small tests are combined into larger ones that
 * mirror the task's members, while the record has a decoder of its own. The schema at the end
 * offers the same decoding to storage, with damage returned as an issue instead of thrown.
 */
import { fourDigitYearEpoch } from "@quorvane-ai/kiv-schedule-time";
import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import { decodeScheduleRecord, ensure } from "./decode-record.ts";
import { ScheduleLogError } from "./errors.ts";
import type { ScheduleTask } from "./task.ts";

type Test = (value: unknown) => boolean;

const isText: Test = (value) => typeof value === "string" && value !== "";
const isFlag: Test = (value) => typeof value === "boolean";
const isInstant: Test = (value) => typeof value === "string" && fourDigitYearEpoch(value).kind === "accepted";

function oneOf(...allowed: unknown[]): Test {
  return (value) => allowed.includes(value);
}

/**
 * Accepts a missing member, but not null unless the inner test does.
 */
function optional(test: Test): Test {
  return (value) => value === undefined || test(value);
}

/**
 * An empty list passes.
 */
function listOf(test: Test): Test {
  return (value) => Array.isArray(value) && value.every(test);
}

/**
 * A missing member is tested as undefined, so it passes only where its test is optional. Members
 * that are not listed are not looked at.
 */
function shaped(members: Record<string, Test>): Test {
  return (value) => isRecord(value) && Object.entries(members).every(([key, test]) => test(value[key]));
}

/**
 * Shared by the last delivery and the history entries, which add a prompt.
 */
const RECEIPT = { messageId: isText, scheduledAt: isInstant, deliveredAt: isInstant, targetSessionId: isText };
const isCreation = shaped({ cwd: optional(isText), agentPreset: optional(isText) });
const TARGETS = [
  shaped({ kind: oneOf("session"), sessionId: isText }),
  shaped({ kind: oneOf("new_once"), sessionId: isText, create: isCreation }),
  shaped({ kind: oneOf("new"), create: isCreation }),
];

/**
 * The type demands a test for each member of `ScheduleTask` but `record`, so a new member doesn't
 * compile until it has one.
 */
const MEMBERS: Readonly<Record<Exclude<keyof ScheduleTask, "record">, Test>> = {
  target: (value) => TARGETS.some((test) => test(value)),
  involvedSessionIds: listOf(isText),
  status: oneOf("active", "paused", "ended"),
  createdAt: optional(isInstant),
  updatedAt: optional(isInstant),
  lastDelivery: optional(shaped(RECEIPT)),
  deliveryHistory: shaped({
    records: listOf(shaped({ ...RECEIPT, prompt: optional(isText) })),
    earlierRecordsUnavailable: isFlag,
    earlierRecordsPruned: isFlag,
  }),
  pendingDelivery: optional(
    shaped({
      messageId: isText,
      targetSessionId: isText,
      occurrence: shaped({ occurrenceAt: isInstant, nextScheduledAt: optional(isInstant) }),
    }),
  ),
};

export function decodeScheduleTask(value: unknown): ScheduleTask {
  ensure(isRecord(value), "schedule task must be an object");
  const record = decodeScheduleRecord(value.record);
  for (const [key, test] of Object.entries(MEMBERS)) ensure(test(value[key]), `schedule task has an invalid ${key}`);
  // A shallow copy: `record` is the decoded one, and the other members are those of the input.
  return { ...(value as unknown as ScheduleTask), record };
}

/** `decodeScheduleTask` as a Standard Schema, which is what a storage domain takes. */
export const scheduleTaskSchema = {
  "~standard": {
    validate(value: unknown): { value: ScheduleTask } | { issues: { message: string }[] } {
      try {
        return { value: decodeScheduleTask(value) };
      } catch (error) {
        // Only damage becomes an issue. Another error is a fault in the program and must not look
        // like bad data.
        if (error instanceof ScheduleLogError) return { issues: [{ message: error.message }] };
        throw error;
      }
    },
  },
};
