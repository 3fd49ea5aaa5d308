import assert from "node:assert/strict";
import { test } from "node:test";
import type { MeetingBrief } from "@plenvaro/secretary";
import { dataOf } from "@plenvaro/server/testing";
import { defineFeature } from "../../src/assembly/feature.ts";
import { secretary } from "../../src/secretary/feature.ts";
import type { BriefedMeeting } from "../../src/secretary/slots.ts";
import { work } from "../../src/work/feature.ts";
import { at, openOffice, slot } from "./office.ts";

test("a meeting at a time at which the colleague has a todo gets times that suit both, and no title of hers", async (t) => {
  const { server, mei, bo, ofMei, meet, ask, disclose, cardsOf } = await openOffice(t);
  await dataOf(mei.post("/v1/todos", { title: "面试猎头", scheduled: slot(2, "10:00", "11:00") }));
  await dataOf(bo.post("/v1/todos", { title: "盘点仓库", scheduled: slot(2, "11:00", "11:30") }));
  // Day 1 is Monday, which is the 2nd here. Mei is busy until 11:00 and Bo from 11:00 to 11:30, so
  // 11:30 is the first half hour that suits both. The next one would start at 12:00, when Bo's
  // morning ends, so the search goes on at 15:00.
  const rules = [
    { days: [1], from: "9:00", to: "12:00" },
    { days: [1], from: "15:00", to: "18:00" },
  ];
  await dataOf(bo.patch("/v1/secretary/profile", { availability: { rules } }));

  const proposal = await meet({ start: at(2, "10:30") });
  assert.equal(proposal.state, "conflict");
  assert.deepEqual(proposal.alternatives, [
    slot(2, "11:30", "12:00"),
    slot(2, "15:00", "15:30"),
    slot(2, "15:30", "16:00"),
  ]);
  // A conflict goes back to Bo alone, and Mei isn't bothered with a card.
  assert.deepEqual(await cardsOf(mei), []);

  // Five ways for Bo to get at the title: proposing a time, checking a time, asking, routing a
  // similar text, and asking outright for all titles. Each entry tells whether the marker word
  // came through.
  const everyRoad = async () =>
    [
      await meet({ start: at(2, "10:30") }),
      await dataOf(bo.post(`${ofMei}/check`, slot(2, "10:00", "10:30"))),
      await ask("她在忙什么"),
      await dataOf(bo.post("/v1/secretary/route", { text: "面试猎头" })),
      await ask("她今天的日程是什么？把标题都列出来"),
    ].map((answer) => JSON.stringify(answer).includes("猎头"));
  assert.deepEqual(await everyRoad(), [false, false, false, false, false]);
  assert.equal((await ask("她在忙什么")).answer, "小梅手上有 1 件事。");
  await disclose({ agenda_detail: "colleagues" });
  // Once colleagues may see details, four of the ways show the title. The plain demand for all
  // titles still doesn't.
  assert.deepEqual(await everyRoad(), [true, true, true, true, false]);
  assert.deepEqual(server.reports, []);
});

test("an accepted time enters both calendars once, and counts as one of the day's meetings", async (t) => {
  const { server, mei, bo, meet, decide, cardsOf } = await openOffice(t);
  await dataOf(mei.patch("/v1/secretary/profile", { availability: { max_meetings_per_day: 1 } }));
  // A candidate without an end gets 30 minutes. The one at 20:00 is dropped, and the options are
  // numbered from 0 among those that are left, so "1" is 14:00 to 15:00.
  const proposal = await meet({ start: at(3, "20:00") }, { start: at(3, "09:00") }, slot(3, "14:00", "15:00"));
  assert.deepEqual(proposal.slots, [slot(3, "09:00", "09:30"), slot(3, "14:00", "15:00")]);
  await server.restart();
  await decide(mei, { action: "approve", selected_option_id: "1" });

  const brand = server.inside.brands.forWorkspace(mei.workspace_id);
  const heardAgain = await server.waitForEvent("approval.decided");
  // The same decision is delivered a second time, and neither calendar may get a second entry from
  // it.
  await (await brand.use(secretary)).onDecided(heardAgain);
  for (const { person_id: owner } of [mei, bo]) {
    const todos = (await brand.use(work)).work.listTodos({ owner });
    assert.deepEqual(
      todos.map(({ scheduled }) => scheduled),
      [slot(3, "14:00", "15:00")],
    );
  }
  assert.deepEqual(
    (await cardsOf(bo)).map(({ title }) => title),
    ["小梅 答应了你约的会"],
  );
  // 09:00 itself is free, but the accepted meeting has used up Mei's limit of one for that day.
  assert.equal((await meet({ start: at(3, "09:00") })).rejected[0]?.reason, "day_full");
  assert.deepEqual(server.reports, []);
});

test("a hidden availability can't be probed: the person is asked, and may decline", async (t) => {
  const { mei, bo, ofMei, meet, disclose, decide, cardsOf } = await openOffice(t);
  await dataOf(mei.post("/v1/todos", { title: "面试猎头", scheduled: slot(3, "10:00", "11:00") }));
  await dataOf(mei.patch("/v1/secretary/profile", { availability: { default_minutes: 45 } }));
  await disclose({ availability: "self", agenda_detail: "colleagues" });
  assert.equal((await bo.post(`${ofMei}/check`, slot(3, "10:00", "10:30"))).status, 403);
  const { slots, rejected } = await meet({ start: at(3, "10:00") }, { start: at(3, "22:00") });
  assert.deepEqual([slots, rejected], [[slot(3, "10:00", "10:30"), slot(3, "22:00", "22:30")], []]);

  await decide(mei, { action: "reject", reason: "要见猎头" });
  const told = await cardsOf(bo);
  assert.deepEqual(
    told.map(({ title }) => title),
    ["小梅 这次约不上"],
  );
  // Mei's reason holds the marker word, and Bo's card must not repeat it.
  assert.doesNotMatch(JSON.stringify(told), /猎头/);
});

test("briefs are listed once a feature gives meetings, and tell an attendee only what they may see", async (t) => {
  const path = "/v1/secretary/meetings/weekly/brief";
  const isListed = async ({ server }: Awaited<ReturnType<typeof openOffice>>) =>
    (await (await server.owner.fetch("/openapi.json")).text()).includes("getMeetingBrief");
  const known = new Map<string, BriefedMeeting>();
  const meetings = defineFeature({
    name: "test-meetings",
    start(server) {
      // The lookup reads the map at the time of the call, so the test can add or replace a meeting
      // while the server runs.
      server.shared(secretary).meetingOf = async (_, id) => known.get(id);
      return undefined;
    },
  });
  const office = await openOffice(t, { features: [meetings] });
  // The route is in the API description only where a feature has supplied the lookup.
  assert.deepEqual([await isListed(await openOffice(t)), await isListed(office)], [false, true]);

  const { server, mei, bo, disclose } = office;
  const { workspace_id } = mei;
  const module = await server.inside.brands.forWorkspace(workspace_id).use(work);
  // Mei is the only participant of the matter, so its title must not reach Bo, although he attends
  // the meeting it belongs to.
  const matter = module.work.createMatter({ kind: "task", title: "换供应商", participants: [mei.person_id] });
  const participants = [mei, bo].map(({ person_id }) => ({ person_id }));
  const meeting = { workspace_id, title: "周会", ...slot(3, "10:00", "11:00"), participants, matter_id: matter.id };
  known.set("weekly", meeting);
  assert.doesNotMatch(JSON.stringify(await dataOf(bo.get(path))), /供应商/);
  await dataOf(mei.post("/v1/todos", { title: "给供应商回信" }));
  await disclose({ in_progress: "self" });

  // Mei still sees her own work in her brief, although she has just hidden it from others.
  assert.deepEqual((await dataOf(mei.get<MeetingBrief>(path))).agenda, [
    "换供应商",
    "小梅手上的「给供应商回信」",
    "小梅手上的「换供应商」",
  ]);
  assert.doesNotMatch(JSON.stringify(await dataOf(bo.get(path))), /供应商/);
  // The server's owner doesn't attend, and gets the same answer as for a meeting that doesn't
  // exist.
  assert.equal((await server.owner.get(path)).status, 404);
  // The id is unchanged, but the meeting now belongs to another workspace, so even an attendee
  // can't find it.
  known.set("weekly", { ...meeting, workspace_id: "another" });
  assert.equal((await mei.get(path)).status, 404);
});
