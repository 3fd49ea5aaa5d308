/*
 * Checks how dated records become calendar items and how open working time is found around them.
 * The items that the calendar builds are also handed to the slot proposals, as the times to avoid.
 * Local times are written at +08:00, which the functions take as 480 minutes.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  DEFAULT_WORK_HOURS,
  estimateTodoMinutes,
  freeSlots,
  localTime,
  normalizeWorkHours,
  proposeSlots,
  slotStarts,
} from "../src/index.ts";
import { setUp, START, todo } from "./kit.ts";

/**
 * The day is pasted after a zero, so it has to be a single digit. 2 March is the day on which the
 * kit's clock starts, at 10:00 in this offset.
 */
const at = (time: string, day = 2) => `2026-03-0${day}T${time}:00+08:00`;
const clockOf = (time: string) => localTime(Date.parse(time), 480).slice(11, 16);

// The day is half-open. "night" counts for its last hour, while "over" ends on the opening
// midnight and "tomorrow" falls on the closing one, so both stay out.
test("the calendar holds what touches the range, and lets only todos and unpublished posts move", () => {
  const { work } = setUp();
  for (const each of [
    todo("night", { scheduled: { start: at("23:00", 1), end: at("01:00") } }),
    todo("over", { scheduled: { start: at("23:00", 1), end: at("00:00") } }),
    todo("done", { due: at("08:00"), status: "done" }),
    todo("bobs", { due: at("08:00"), owner: "bob" }),
    todo("tomorrow", { due: at("00:00", 3) }),
  ])
    work.store.putTodo(each);
  // A blank body gives no title, so post "p" is named by its id, and "a\n b" is folded to "a b".
  const post = { body: " \n", channel: "x", status: "draft", scheduled_at: at("13:00") };
  // Several sources carry an entry that must drop out: a card without a due time, a paused task, a
  // post with an unreadable time and a submitted deliverable.
  const items = work.calendar(
    work.todayRange(),
    { person_id: "ann" },
    {
      meetings: [{ id: "m", title: "会", start: at("09:00") }],
      cards: [
        { id: "c", title: "卡", state: "pending", due_at: at("10:00") },
        { id: "never", title: "", state: "pending" },
      ],
      tasks: ["active", "paused"].map((state) => ({ id: state, state, next_fire_at: at("11:00") })),
      social_posts: [
        { ...post, id: "p" },
        { ...post, id: "out", body: "a\n b", status: "published" },
        { ...post, id: "junk", scheduled_at: "junk" },
      ],
      deliverables: [
        { id: "d", kind: "video", due_at: at("14:00") },
        { id: "in", kind: "video", due_at: at("14:00"), submitted_at: START },
      ],
      standby: { workspace_id: "ws", period_end: at("15:00") },
    },
  );
  assert.deepEqual(
    items.map(({ id, title, all_day, drag }) => [id, title, all_day, drag]),
    [
      ["cal_todo_night", "night", false, "reschedule"],
      ["cal_meeting_m", "会", false, "readonly"],
      ["cal_card_c", "卡", true, "readonly"],
      ["cal_task_active", "active", false, "readonly"],
      ["cal_social_p", "p", false, "reschedule"],
      ["cal_social_out", "a b", false, "readonly"],
      ["cal_deliverable_d", "video", true, "readonly"],
      ["cal_standby_ws", "ws", true, "readonly"],
    ],
  );
  assert.equal(work.calendar({ ...work.todayRange(), include_done: true }).length, 3);
});

test("free hours leave out the past and the meetings", () => {
  const meetings = [
    { start: at("11:30"), all_day: false },
    { start: at("13:00"), all_day: true },
  ];
  // The 11:30 meeting has no end, yet it keeps 11:00 and 12:00 from being offered. The all-day
  // entry at 13:00 blocks nothing.
  assert.deepEqual(
    freeSlots(at("10:00"), 480, meetings, 2).map(({ start }) => start),
    [at("10:00"), at("13:00")],
  );
  assert.deepEqual(freeSlots(at("18:00"), 480, [], 2), []);
});

test("start times skip the past and the weekend", () => {
  // Now is Friday 17:01, so the next half hour is 17:30, and after the weekend comes Monday 09:00.
  // Monday 09:30 closes the range and is no start itself.
  const search = { from: START, to: at("09:30", 9), now: at("17:01", 6), tz_offset_minutes: 480 };
  assert.deepEqual(slotStarts(search), [at("17:30", 6), at("09:00", 9)].map(Date.parse));
  assert.deepEqual(slotStarts({ ...search, from: "junk" }), []);
});

test("proposed slots avoid lunch, a live event's buffer, the evening and each other", () => {
  const { work } = setUp();
  const range = work.todayRange();
  const items = work.calendar(
    range,
    {},
    { meetings: [{ id: "m", title: "直播", start: at("14:00"), end: at("15:00") }] },
  );
  const todos = ["Draft and review", "对账", "call", "回信"].map((title) => ({ id: title, title }));
  assert.deepEqual(
    todos.map(({ title }) => estimateTodoMinutes(title)),
    [120, 90, 60, 60],
  );
  const request = { ...range, todos, items, now: START, tz_offset_minutes: 480 };
  assert.deepEqual(
    proposeSlots(request).map(({ candidates }) => candidates.map(({ start }) => clockOf(start))),
    [["10:00", "15:30"], ["15:30"], ["17:00"], []],
  );
  assert.throws(() => proposeSlots({ ...request, to: "9999-01-01" }), { code: "invalid_input" });
});

test("working hours fall back member by member", () => {
  // A start of 600 after an end of 540 drops both, and 121 and the number 1 are refused. In the
  // last case 545 falls back alone. The 0 and the false must survive, so a plain truthiness test
  // would not do.
  for (const [raw, kept] of [
    [null, {}],
    [{ start_min: 600, end_min: 540, live_buffer_min: 121, weekends: 1 }, {}],
    [
      { start_min: 545, end_min: 1440, live_buffer_min: 0, avoid_lunch: false },
      { end_min: 1440, live_buffer_min: 0, avoid_lunch: false },
    ],
  ])
    assert.deepEqual(normalizeWorkHours(raw), { ...DEFAULT_WORK_HOURS, ...kept });
});
