/*
 * Exercises the package through its public exports: creating, dispatching, decoding, editing and
 * recording deliveries. Time is a fixed `NOW` passed in as an argument, so results don't depend on
 * the real clock. The chosen weekend contains a skipped local time, which separates calendar rules
 * from plain intervals.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { MessageId, SessionId } from "@quorvane-ai/kiv-brand";
import {
  appendDelivery,
  createScheduleRecord,
  decodeScheduleRecord,
  deliveryHistoryPage,
  formatScheduleLocalTime,
  isRecurring,
  resolveRecurringOccurrence,
  revisedTask,
  ScheduleId,
  type SchedulePatch,
  type ScheduleTask,
} from "../src/index.ts";

/** A Friday, two days before Berlin's clocks skip 02:30. */
const NOW = Date.parse("2025-03-28T12:00:00Z");
/**
 * Spread into local "at" and weekly input, and used whole as daily input.
 */
const berlin = { time: "02:30:00", time_zone: "Europe/Berlin" };
const sessionId = SessionId("s");
/**
 * Title and prompt are padded on purpose: decoding refuses a padded title, so the round trip below
 * holds only if creation trims it.
 */
const recordOf = (timing: unknown) => createScheduleRecord(ScheduleId("r"), " Report ", " Write it. ", timing, NOW);
/**
 * Comes with a pending delivery, so an edit can be seen to keep or drop it.
 */
const taskOf = (timing: unknown, status: ScheduleTask["status"] = "active"): ScheduleTask => ({
  record: recordOf(timing),
  target: { kind: "session", sessionId },
  involvedSessionIds: [sessionId],
  status,
  deliveryHistory: { records: [], earlierRecordsUnavailable: false, earlierRecordsPruned: false },
  pendingDelivery: {
    messageId: MessageId("m"),
    targetSessionId: sessionId,
    occurrence: { occurrenceAt: new Date(NOW).toISOString() },
  },
});

test("each kind gets its first target, reads back, and after a pause delivers its latest occurrence", () => {
  // First target, then the delivered occurrence and the next one. `NOW` is 13:00 in Berlin, so
  // 02:30 on the 28th is over and the 29th is first. The 30th has no 02:30, which leaves the 29th
  // as the latest and the 31st, now at +02:00, as the next.
  const skipping = "03-29T02:30:00+01:00 03-29T02:30:00+01:00 03-31T02:30:00+02:00";
  for (const [timing, expected] of [
    [{ kind: "after", after_seconds: 30 }, "03-28T12:00:30+00:00"],
    [{ kind: "at", at: { date: "2025-04-01", ...berlin } }, "04-01T00:30:00+00:00"],
    [{ kind: "every", every_seconds: 3600 }, "03-28T13:00:00+00:00 03-30T12:00:00+00:00 03-30T13:00:00+00:00"],
    [{ kind: "daily", daily: berlin }, skipping],
    [{ kind: "weekly", weekly: { ...berlin, weekdays: [7, 1, 6] } }, skipping],
    [{ kind: "cron", cron: { expression: "30  2 * * *", time_zone: "europe/berlin" } }, skipping],
    [{ kind: "rrule", rrule: "DTSTART;TZID=Europe/Berlin:20250301T023000\nRRULE:FREQ=DAILY" }, skipping],
  ] as const) {
    const record = recordOf(timing);
    // A trip through JSON stands for storage.
    assert.deepEqual(decodeScheduleRecord(JSON.parse(JSON.stringify(record))), record);
    // Two days late, so an hourly task has missed many runs and delivers only the one at 12:00.
    const due = isRecurring(record) ? resolveRecurringOccurrence(record, Date.parse("2025-03-30T12:10:00Z")) : {};
    const instants = [record.scheduledAt, ...Object.values<string>({ ...due })];
    // Cuts off the year and its hyphen.
    assert.equal(instants.map((instant) => formatScheduleLocalTime(record, instant).slice(5)).join(" "), expected);
    // `NOW` is before the first target, and a dispatch that early is refused.
    if (isRecurring(record))
      assert.throws(() => resolveRecurringOccurrence(record, NOW), { code: "corrupt_schedule_log" });
  }
});

test("bad input has a public code", () => {
  // 20:00+08:00 is exactly `NOW`, so the present instant doesn't count as future. 31 February
  // never comes, which is reported as out of range, while a single occurrence on 1 January has
  // merely passed.
  for (const [timing, code] of [
    [{ kind: "at", at: "2030-01-01T00:00:00Z", every_seconds: 60 }, "invalid_rule"],
    [{ kind: "after", after_seconds: 1.5 }, "invalid_rule"],
    [{ kind: "after", after_seconds: Number.MAX_SAFE_INTEGER }, "time_out_of_range"],
    [{ kind: "every", every_seconds: 59 }, "frequency_too_high"],
    [{ kind: "at", at: "2025-03-28T20:00:00+08:00" }, "not_future"],
    [{ kind: "at", at: { date: "2025-03-30", ...berlin } }, "invalid_rule"],
    [{ kind: "daily", daily: { ...berlin, time_zone: "" } }, "invalid_time_zone"],
    [{ kind: "weekly", weekly: { ...berlin, weekdays: [1, 1] } }, "invalid_rule"],
    [{ kind: "cron", cron: { expression: "0 0 31 2 *", time_zone: "UTC" } }, "time_out_of_range"],
    [{ kind: "rrule", rrule: "DTSTART:20250101T090000Z\nRRULE:FREQ=DAILY;COUNT=1" }, "not_future"],
    [{ kind: "rrule", rrule: "DTSTART:20250101T090000Z\nRRULE:FREQ=SECONDLY" }, "frequency_too_high"],
  ] as const) {
    // The timing is the failure message, to show which case broke.
    assert.throws(() => recordOf(timing), { name: "ScheduleInputError", code }, JSON.stringify(timing));
  }
});

test("a stored record is refused, not repaired", () => {
  const daily = recordOf({ kind: "daily", daily: berlin });
  // Each change spoils one thing in a good record. "09:00:00" would do as input, but a stored time
  // must already have its milliseconds.
  for (const [change, message] of [
    [{ kind: "constructor" }, /schedule kind must be/],
    [{ extra: 1 }, /exactly id, kind, title, prompt, time, timeZone, and scheduledAt$/],
    [{ title: " Report" }, /trimmed string/],
    [{ time: "09:00:00" }, /normalized to HH:mm:ss.SSS/],
    [{ timeZone: "Mars/Olympus" }, /time_zone/],
    [{ scheduledAt: "2025-02-30T00:00:00.000Z" }, /not a real UTC calendar instant/],
  ] as const) {
    assert.throws(() => decodeScheduleRecord({ ...daily, ...change }), { code: "corrupt_schedule_log", message });
  }
});

test("an edit moves the target, the status and a pending delivery only when the rule changes or resumes", () => {
  const hourly = { kind: "every", every_seconds: 3600 };
  const once = { kind: "at", at: "2025-03-28T12:05:00Z" };
  // Edits happen at 12:10, with no new destination and no actor.
  const revise = (task: ScheduleTask, patch: SchedulePatch) =>
    revisedTask(task, patch, undefined, undefined, NOW + 600_000);
  // Expected are the status, the next time in UTC and the pending delivery. A new title changes
  // nothing else, and 20:05+08:00 is the same instant as 12:05Z. "after" 60 seconds gives 12:11
  // and revives the ended task; a new interval of 120 gives 12:12 but leaves the task paused.
  // Resuming the hourly task counts from 12:10, hence 13:10.
  const cases: [ScheduleTask, SchedulePatch, string][] = [
    [taskOf(hourly, "ended"), { title: "Other" }, "ended 13:00 pending"],
    [taskOf(once), { timing: { kind: "at", at: "2025-03-28T20:05:00+08:00" } }, "active 12:05 pending"],
    [taskOf(once, "ended"), { timing: { kind: "after", after_seconds: 60 } }, "active 12:11 none"],
    [taskOf(hourly, "paused"), { timing: { kind: "every", every_seconds: 120 } }, "paused 12:12 none"],
    [taskOf(hourly, "paused"), { active: true }, "active 13:10 none"],
  ];
  for (const [task, patch, expected] of cases) {
    const { status, record, pendingDelivery } = revise(task, patch);
    assert.equal(`${status} ${record.scheduledAt.slice(11, 16)} ${pendingDelivery ? "pending" : "none"}`, expected);
  }
  // The only occurrence, 12:05, is five minutes past at the time of the edit.
  assert.throws(() => revise(taskOf(once, "paused"), { active: true }), {
    code: "not_future",
    message: /before resuming/,
  });
});

test("the history keeps its newest deliveries, and is paged backwards", () => {
  // Both limits matter: "a" falls to the count, "b" and "c" later to the age.
  const retention = { days: 30, records: 2 };
  let task = taskOf({ kind: "every", every_seconds: 60 });
  const deliver = (id: string, day: number): void => {
    const at = new Date(NOW + day * 86_400_000).toISOString();
    const receipt = { messageId: MessageId(id), scheduledAt: at, deliveredAt: at, targetSessionId: sessionId };
    task = { ...task, ...appendDelivery(task, receipt, retention) };
  };
  // Gives the message ids in one string with the cursor for the next older page, or the error
  // code.
  const page = (limit: number, before?: string) => {
    const found = deliveryHistoryPage(task, { id: "r", limit, before }, retention);
    return "code" in found ? found.code : [found.records.map(({ messageId }) => messageId).join(""), found.nextBefore];
  };
  for (const id of "abc") deliver(id, 0);
  // With room for two, "b" and "c" remain. A page of one holds "c" and points further back; the
  // page before "c" holds "b" and ends there. "a" is gone, so it no longer works as a cursor.
  assert.deepEqual([page(1), page(5, "c"), page(5, "a")], [["c", "c"], ["b", undefined], "delivery_cursor_not_found"]);
  // 31 days on, "b" and "c" are past the limit of 30, and only "d" is left.
  deliver("d", 31);
  assert.deepEqual([page(5), task.deliveryHistory.earlierRecordsPruned], [["d", undefined], true]);
});
