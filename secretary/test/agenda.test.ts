/*
 * Exercises opening hours, busy spans, slot checks, meeting proposals and briefs, the first two as
 * plain functions and the rest through a secretary built by `setUp`. Times are given as a day
 * number and a time of day, and day 2 is a Monday.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { parseHm, withinAvailability } from "../src/agenda/availability.ts";
import { busySlots } from "../src/agenda/free-time.ts";
import { at, entry, setUp, slot } from "./kit.ts";

test("a time of day ends at 24:00, and a slot at midnight", () => {
  const times = ["24:00", " 7:05 ", "24:01", "7:5", "07:60", "100:00"];
  assert.deepEqual(times.map(parseHm), [1440, 425, undefined, undefined, undefined, undefined]);
  // The first rule has an unreadable start. It must be passed over without spoiling the second,
  // which opens Monday and Tuesday all day.
  const rules = [
    { days: [1], from: "late", to: "24:00" },
    { days: [1, 2], from: "0:00", to: "24:00" },
  ];
  const fits = (start: string, end: string) => withinAvailability({ start, end }, { rules, default_minutes: 30 }, 480);
  assert.equal(fits(at(2, "22:00"), at(3, "00:00")), true);
  // Both days are open around the clock, yet a slot that runs past midnight is turned down.
  assert.equal(fits(at(2, "23:30"), at(3, "00:30")), false);
  assert.equal(fits(at(2, "01:00"), at(2, "02:00")), true, "it is still Sunday in UTC");
  assert.equal(fits(at(4, "10:00"), at(4, "11:00")), false);
  assert.equal(fits("never", at(2, "11:00")), false);
});

test("busy spans merge where they touch; a date takes no time, and an open end an hour", () => {
  const { end: _, ...openEnded } = entry(2, "15:00", "15:10");
  // The first three are out of order, touch at 11:00 and nest at 10:15, and fold into 10:00 to
  // 12:00. The entry without an end starts at 15:00 and is taken to run to 16:00.
  const items = [entry(2, "11:00", "12:00"), entry(2, "10:00", "11:00"), entry(2, "10:15", "10:30"), openEnded];
  const date = entry(2, "00:00", "23:00", { all_day: true });
  assert.deepEqual(busySlots([...items, date]), [slot(2, "10:00", "12:00"), slot(2, "15:00", "16:00")]);
});

test("a slot is checked against the past, the hours, the entries and the day's meetings", async () => {
  const items = [entry(2, "09:00", "09:30", { is_meeting: true }), entry(3, "10:00", "11:00")];
  const { secretary } = setUp({
    agendaOf: (_, { from, to }) => items.filter(({ start }) => start >= from && start < to),
  });
  // The meeting on day 2 uses up the one allowed, so the first two cases are offered day 3 and not
  // a later time on day 2.
  secretary.updateProfile("mei", { availability: { max_meetings_per_day: 1 } });
  const cases = [
    [slot(2, "09:30", "10:00"), "past", at(3, "09:00")],
    [slot(2, "14:00", "14:30"), "day_full", at(3, "09:00")],
    [slot(3, "11:30", "12:30"), "outside_availability", at(3, "13:00")],
    [slot(3, "10:30", "11:00"), "busy", at(3, "11:00")],
    [slot(3, "11:00", "11:30"), undefined, undefined],
  ] as const;
  // The last slot starts at 11:00, the moment the entry ends, and counts as free, so neither a
  // reason nor an alternative is expected.
  for (const [wanted, reason, instead] of cases) {
    const check = await secretary.checkAgenda("mei", wanted, { alternatives: 1 });
    assert.deepEqual([check.ok, check.reason, check.alternatives[0]?.start], [!reason, reason, instead]);
  }
  await assert.rejects(secretary.checkAgenda("mei", slot(3, "11:00", "10:00")), { code: "invalid_input" });
});

test("times for two are found even when the invitee's first free ones all miss the inviter's hours", async () => {
  const { secretary, claims } = setUp({ agendaOf: (who) => (who === "bo" ? [entry(5, "16:00", "16:30")] : []) });
  // Bo is left with Thursday from 16:00, which is day 5, and the entry there takes the first half
  // hour. The alternatives therefore begin at 16:30, and `claims` stays empty since neither
  // candidate fits.
  secretary.updateProfile("bo", { availability: { rules: [{ days: [4], from: "16:00", to: "20:00" }] } });
  const candidates = [{ start: at(2, "20:00") }, { start: at(5, "16:00") }];
  const proposal = await secretary.meet({ from: "bo", to: "mei", title: "对账", candidates, assignment_id: "asg" });
  assert.deepEqual(
    proposal.rejected.map(({ reason }) => reason),
    ["outside_availability", "inviter_busy"],
  );
  assert.deepEqual(
    proposal.alternatives.map(({ start }) => start),
    [at(5, "16:30"), at(5, "17:00"), at(5, "17:30")],
  );
  assert.deepEqual(claims, []);
});

test("a brief has the written agenda, the matter and five of the open items", async () => {
  const open_items = Array.from({ length: 7 }, (_, index) => ({
    title: `事${index}`,
    owner: index === 0 ? "mei" : "bo",
  }));
  const source = {
    meeting_id: "m",
    title: "周会",
    ...slot(3, "10:00", "11:00"),
    participants: [
      { person_id: "mei", name: "Mei" },
      { person_id: "x", name: "Xu" },
      { email: "a@b.example" },
      { person_id: "y" },
      {},
    ],
    agenda: "1. 预算\r\n\n - * 排期\n2、",
    matters: [
      { id: "a", title: "新品", summary: "等样品", status: "open" },
      { id: "b", title: "旧账", summary: "", status: "open" },
    ],
    open_items,
  };
  const { secretary } = setUp({ meetingBriefSource: (id) => (id === "m" ? source : undefined) });
  const brief = await secretary.brief("m");
  // A name the secretary knows wins over the one in the source; after that come the source's name,
  // the email, the bare id and a placeholder.
  assert.deepEqual(brief.participants, ["小梅", "Xu", "a@b.example", "y", "（不知道是谁）"]);
  assert.deepEqual(brief.agenda.slice(0, 6), [
    "预算",
    "排期",
    "新品：等样品",
    "旧账",
    "小梅手上的「事0」",
    "bo手上的「事1」",
  ]);
  // The nine lines are two written ones, two matters and five open items, while `open_items`
  // itself keeps all seven. The blank line and the bare `2、` yield nothing.
  assert.deepEqual([brief.agenda.length, brief.open_items.length], [9, 7]);
  await assert.rejects(secretary.brief("gone"), { code: "not_found", message: "会议不存在：gone" });
});
