/*
 * Automations are followed here from a person's words to their runs, with a clock that moves only
 * when a test moves it. An agent is told which scheduling tool to call in reply to some words; the
 * test then advances the time and looks at the stored automations, the cards, and the runs started
 * in a matter. The clock starts at 10:00 on 2 March 2026 in the brand's zone, so a rule for nine
 * o'clock is first due 23 hours later. A restart matters in many tests, because the start also
 * converts old rules and adopts waiting automations.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { DAY_MS, HOUR_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import { LEASE_MS } from "@plenvaro/schedule/scheduling";
import { automation } from "../../src/automation/feature.ts";
import { dataOf, startChildServer, startTestServer } from "../../src/testing/index.ts";
import { work } from "../../src/work/feature.ts";
import { brandOf, settled } from "../runs/run-kit.ts";
import { decide } from "../schedule/kit.ts";
import { addAgent, automationsOf, firesOn, REMINDER, SENDING } from "./kit.ts";

test("a reminder on weekdays starts one run at nine in the brand's zone, and one too frequent stores nothing", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const ask = await addAgent(t, owner);
  // Thirty seconds between runs is too frequent. The refusal has to leave nothing behind, which
  // the empty list proves.
  const refused = await ask("盯着库存", "schedule_create", { title: "盯", prompt: "看库存", every_seconds: 30 });
  assert.match(refused.answer, /frequency_too_high/);
  assert.deepEqual(await automationsOf(owner), []);

  const { matter_id, answer } = await ask("每个工作日九点提醒我看库存", "schedule_create", REMINDER);
  assert.match(answer, /"status": ?"active"/);
  assert.match(answer, /2026-03-03T09:00:00\+08:00/);
  // One millisecond before nine nothing may have started; the next millisecond starts the run.
  await server.advance(23 * HOUR_MS - 1);
  assert.equal(await firesOn(owner, matter_id), 0);
  await server.advance(1);
  assert.equal(await firesOn(owner, matter_id), 1);
  assert.partialDeepStrictEqual(
    brandOf(server)
      .events.read({ types: ["run.started"] })
      .at(-1)?.payload,
    { origin: "schedule" },
  );

  await server.restart();
  await server.advance(0);
  // After the restart the rule is kept in its new form, and the next time is still nine o'clock:
  // 01:00 UTC is 09:00 at +08:00.
  const upgraded = {
    next_fire_at: "2026-03-04T01:00:00.000Z",
    params: { migrated_from: "weekly", official: { kind: "rrule" } },
  };
  assert.partialDeepStrictEqual(await automationsOf(owner), [upgraded]);
});

test("one that would send and that nobody asked for waits for its card, also over a restart", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const ask = await addAgent(t, owner);
  const { matter_id, answer } = await ask("看看欠款", "schedule_create", SENDING);
  assert.match(answer, /"approval": ?"pending"/);
  // The default fails the test when the list is empty, so the fields below are surely there.
  const [{ id, approval } = assert.fail()] = await automationsOf(owner);
  // Switching it on by an edit would get around the card, so the tool refuses that while approval
  // is pending.
  assert.match(
    (await ask("继续", "schedule_edit", { id, active: true }, { matter: matter_id })).answer,
    /invalid_rule/,
  );
  // Scheduling words that come later adopt nothing.
  await ask("每天都这样吗", "schedule_list", {}, { matter: matter_id });
  // The time it was due passes while the server is down. It is then 10:00 on the 3rd, and the
  // start must not run it, as the card is still open.
  await server.stayDownFor(DAY_MS);
  await server.advance(0);
  assert.equal(await firesOn(owner, matter_id), 0);

  await decide(server, owner, approval, "approve");
  await server.advance(0);
  assert.equal(await firesOn(owner, matter_id), 0, "what it missed while it waited is not made up for");
  // From 10:00 on the 3rd this leads to 09:00 on the 4th, the first due time after the approval.
  await server.advance(23 * HOUR_MS);
  assert.equal(await firesOn(owner, matter_id), 1);

  // A new prompt changes what was approved, so the automation stops and waits again. The edit
  // comes from another matter, which is why the first one gets a line about it.
  await ask("再看看", "schedule_edit", { id, prompt: "给所有客户群发邮件" });
  const [edited = assert.fail()] = await automationsOf(owner);
  assert.partialDeepStrictEqual(edited, { state: "paused", params: { awaiting_approval: true } });
  assert.ok((await settled(owner, matter_id)).some(({ text }) => text.includes("在另一件事「A matter」里被修改")));
  await decide(server, owner, edited.approval, "reject");
  await server.advance(0);
  assert.partialDeepStrictEqual(await automationsOf(owner), [{ state: "cancelled" }]);
});

test("only a person's own request in scheduling words spares the card, and a second try replaces the one that waits", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const ask = await addAgent(t, owner);
  // The first sentence asks for a card, and the second speaks of a schedule only to decline it, so
  // both wait. The third is a plain request and starts at once. Each try replaces the one that
  // waits, which leaves two withdrawn cards and one active automation.
  for (const words of ["每天催款，先出卡给我批", "催一下款，不要设定时", "每个工作日九点给欠款的客户发邮件"]) {
    await ask(words, "schedule_create", SENDING);
  }
  await server.advance(0);
  const tasks = await automationsOf(owner);
  assert.deepEqual(tasks.map(({ state }) => state).sort(), ["active", "cancelled", "cancelled"]);
  assert.deepEqual(
    brandOf(server)
      .cards.list({ kind: "scheduled_task" })
      .map(({ state }) => state),
    ["withdrawn", "withdrawn"],
  );
});

test("the start adopts a waiting automation that its owner asked for, and none that a later message only changed", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const ask = await addAgent(t, owner);
  const { matter_id: matter } = await ask("看看欠款", "schedule_create", SENDING);
  const [{ id } = assert.fail()] = await automationsOf(owner);
  // Puts a clear distance in time between the creation and the later message, which must not count
  // as the request for it.
  await server.advance(MINUTE_MS);
  await ask("改成每天十点", "schedule_edit", { id, rrule: "FREQ=DAILY;BYHOUR=10;BYMINUTE=0" }, { matter });
  // As if the words had not counted as a request when they were said.
  const { matter_id } = await ask("老规矩", "schedule_create", { ...SENDING, title: "回访", prompt: "给新客户发邮件" });
  const message = (await settled(owner, matter_id)).find(({ kind }) => kind === "human_message") ?? assert.fail();
  // Appends the same message with other words, as if the owner had asked for the schedule. Nothing
  // changes at this moment; only the start looks at such messages again.
  (await brandOf(server).use(work)).work.store.appendMatterEvent({ ...message, text: "每天给新客户发邮件" });
  const states = async () => Object.fromEntries((await automationsOf(owner)).map(({ title, state }) => [title, state]));
  assert.deepEqual(await states(), { 催款: "paused", 回访: "paused" });

  await server.restart();
  await server.advance(0);
  assert.deepEqual(await states(), { 催款: "paused", 回访: "active" });
  // The adopted automation no longer needs its card, so the one still pending belongs to the
  // automation that was merely edited.
  assert.equal(brandOf(server).cards.list({ kind: "scheduled_task", state: ["pending"] }).length, 1);
});

test("a fire is nobody's request: what its run sets up to send waits for a card", async (t) => {
  const server = await startTestServer(t);
  const ask = await addAgent(t, server.owner);
  const { matter_id } = await ask("每天提醒我看库存", "schedule_create", REMINDER);
  // Sets what the agent will call in its next run, which here is the one that the reminder starts.
  ask.plan("schedule_create", SENDING);
  await server.advance(23 * HOUR_MS);
  await settled(server.owner, matter_id);
  // The matter does contain scheduling words, but they asked for the reminder. The start must not
  // take them as a request for what its run set up.
  await server.restart();
  await server.advance(0);
  const sending = (await automationsOf(server.owner)).find(({ title }) => title === SENDING.title);
  assert.partialDeepStrictEqual(sending, { state: "paused", params: { awaiting_approval: true } });
});

test("a refused call backs no claim, and the patrol reports it once, with an idle matter and a waiting card", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const ask = await addAgent(t, owner);
  const reply = "已出卡，等你批。";
  // The call is refused for its frequency, so the reply that claims a card is not true and must
  // not appear in the matter.
  const { matter_id } = await ask("看看欠款", "schedule_create", { ...SENDING, every_seconds: 30 }, { reply });
  assert.ok((await settled(owner, matter_id)).every(({ text }) => !text.includes(reply)));
  await ask("那条呢", "schedule_view", { id: "gone" }, { matter: matter_id });
  await ask("再试试", "schedule_create", SENDING, { matter: matter_id });
  // The clock stops at days 0, 1, 4, 8 and 9. On day 4 the card has waited four days, and on day 8
  // the matter has been idle for eight; the last day shows that nothing is reported a second time.
  for (const days of [0, 1, 3, 4, 1]) await server.advance(days * DAY_MS);
  const alerts = brandOf(server).cards.list({ kind: "system_alert" });
  const reports = alerts.map(({ payload }) => JSON.stringify(payload)).join();
  const facts = [
    /工具回 ok 但内容说没成/g,
    /卡「要不要设这条定时：催款」等你拍板 4 天/g,
    /「A matter」开着，已经 8 天/g,
  ];
  // Two calls were refused, the one that was too frequent and the one for an unknown id, and each
  // is reported once.
  assert.deepEqual(
    facts.map((fact) => reports.match(fact)?.length),
    [2, 1, 1],
  );
});

test("killed when its run has started, the fire is repeated and starts no second one", async (t) => {
  const server = await startChildServer(t, { features: [import.meta.resolve("./dying.ts")] });
  await (
    await addAgent(t, server.owner)
  )("提醒我看库存", "schedule_create", REMINDER);
  // The process dies during this call, so its failure is expected and dropped; the next line
  // checks how it ended.
  await server.moveClock(23 * HOUR_MS).catch(() => undefined);
  assert.equal(await server.process.ended, "SIGKILL");
  await server.restart();
  // A second run would kill it again.
  await server.advance(LEASE_MS);
  assert.partialDeepStrictEqual(await automationsOf(server.owner), [{ state: "active", fire_count: 1 }]);
});

test("an automation is its position's alone, and stands still once that is revoked", async (t) => {
  const server = await startTestServer(t);
  const member = await server.addPerson();
  const ask = await addAgent(t, server.owner);
  // The member asks here, so the automation belongs to the member's position, and even the owner's
  // agent cannot find it.
  await ask("提醒我看库存", "schedule_create", { ...REMINDER, target: "new_once" }, { by: member });
  const [{ id } = assert.fail()] = await automationsOf(member);
  assert.match((await ask("删了它", "schedule_edit", { id, remove: true })).answer, /schedule_not_found/);
  // The clock stands at 10:00, so with the new time it is due in exactly one hour.
  await dataOf(member.patch(`/v1/schedules/${id}`, { rule: { daily: { time: "11:00:00" } } }));
  await server.advance(HOUR_MS);
  const [{ params } = assert.fail()] = await automationsOf(member);
  assert.equal(await firesOn(member, params?.target_matter_id as string), 1);

  server.inside.roles.assignments.revoke(member.assignment_id);
  await server.advance(DAY_MS);
  // Read by the owner over the whole workspace, since the member's position has been revoked. The
  // count still at 1 shows that the day after brought no run.
  const all = await dataOf(server.owner.get<{ id: string }[]>("/v1/schedules?scope=workspace"));
  assert.partialDeepStrictEqual(
    all.find((task) => task.id === id),
    { state: "paused", fire_count: 1 },
  );
});

test("a position starts 48 runs a day and no more, and none while automations are off", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const { matter_id } = await (await addAgent(t, owner))("有哪些", "schedule_list", {});
  const { person_id, assignment_id } = owner;
  const seed = { person_id, assignment_id, role_id: "common.owner", matter_id, title: "盯", prompt: "看库存" };
  // Planted directly, with a run each minute, so that the daily limit is reached within an hour.
  assert.ok(await (await brandOf(server).use(automation)).seed({ ...seed, selector: { every_seconds: 60 } }));
  // Forty-nine due times for a limit of 48. Each run is awaited, so that a run still going cannot
  // be what holds back the next.
  for (let minute = 0; minute < 49; minute += 1) {
    await server.advance(MINUTE_MS);
    await settled(owner, matter_id);
  }
  assert.partialDeepStrictEqual((await server.waitForEvent("automation.capped")).payload, {
    count: 48,
    day: "2026-03-02",
  });
  await server.restart({ PLENVARO_AUTOMATIONS: "off" });
  await server.advance(DAY_MS);
  // The one extra run is the agent's answer to the opening question. The day with automations off
  // adds none, although a new day would have lifted the limit.
  assert.equal(brandOf(server).events.read({ types: ["run.started"] }).length, 1 + 48);
});

test("a one-off that starts no run says so in its matter", async (t) => {
  const server = await startTestServer(t);
  const once = { title: "回电", prompt: "提醒回电", after_seconds: 60 };
  const { matter_id } = await (await addAgent(t, server.owner))("一分钟后提醒我", "schedule_create", once);
  // The switch is turned off before the minute is over. A one-off has no later time to make up for
  // it, so the matter has to say why nothing happened.
  await server.restart({ PLENVARO_AUTOMATIONS: "off" });
  await server.advance(MINUTE_MS);
  const lines = (await settled(server.owner, matter_id)).map(({ text }) => text);
  assert.equal(lines.at(-1), "定时「回电」到点了，但没有运行：自动化任务这会儿关着");
});

test("one that keeps failing is paused by the patrol, reported once, and resumed from its card", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const { matter_id } = await (await addAgent(t, owner))("提醒我看库存", "schedule_create", REMINDER);
  // Without the provider each run fails from now on.
  await dataOf(owner.delete("/v1/models/providers/local"));
  // Goes from 10:00 to nine the next morning, lets the run fail and the follow-up work happen, and
  // ends at 10:00 again, so that the next call starts from the same hour.
  const passDay = async () => {
    await server.advance(23 * HOUR_MS);
    await settled(owner, matter_id);
    await server.advance(0);
    await server.advance(HOUR_MS);
  };
  await passDay();
  await passDay();
  // The restart falls between the second and the third failure, so the count must not live in
  // memory alone. The fourth day adds no fire, because the automation is paused after the third.
  await server.restart();
  await passDay();
  await passDay();
  const [task = assert.fail()] = await automationsOf(owner);
  assert.partialDeepStrictEqual(task, { state: "paused", fire_count: 3, params: { patrol_paused: true } });
  const reports = brandOf(server)
    .cards.list({ kind: "system_alert" })
    .map(({ payload }) => JSON.stringify(payload));
  assert.equal(reports.filter((report) => /「看库存」连着失败 3 次.*已经先停了/.test(report)).length, 1);
  assert.equal(brandOf(server).cards.list({ kind: "scheduled_task" }).length, 1);

  // The provider is still gone, yet after approval another day leaves the automation active: the
  // old failures do not pause it again.
  await decide(server, owner, task.approval, "approve");
  await server.advance(0);
  await passDay();
  assert.partialDeepStrictEqual(await automationsOf(owner), [{ state: "active" }]);
});
