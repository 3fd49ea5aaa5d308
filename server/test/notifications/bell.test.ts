/*
 * Follows what lands in a person's bell: notices sent directly, alerts that mirror a card,
 * reminders of expiring cards and the ends of runs. Most tests start a server, cause something and
 * read the list back through the same route a client uses. Where nothing should arrive, the test
 * first waits for the event that could have caused it, because an empty list read too early would
 * prove nothing. The wording and the choice of what counts as news are also checked directly,
 * without a server. The last test covers a setting kept per position.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { BellPage } from "@plenvaro/api/routes/notifications";
import type { ApprovalInput } from "@plenvaro/contracts";
import { DAY_MS, HOUR_MS } from "@plenvaro/contracts/durations";
import { notifications } from "../../src/notifications/feature.ts";
import { creditsLowNotification, zudReasonOf } from "../../src/notifications/index.ts";
import { runEndedNotification, type RunEndRecord } from "../../src/notifications/runs/run-ended.ts";
import { personalCard } from "../../src/organizations/org-cards.ts";
import { dataOf, sample, startTestServer, type Client } from "../../src/testing/index.ts";
import { work } from "../../src/work/feature.ts";
import { brandOf, liveOf, openMatter, startWithModel } from "../runs/run-kit.ts";

function bellOf(person: Client, query = ""): Promise<BellPage> {
  return dataOf(person.get<BellPage>(`/v1/notifications${query}`));
}

async function textsOf(person: Client): Promise<string[]> {
  return (await bellOf(person)).items.map(({ text }) => text);
}

test("a person pages through their own notifications, and a key replaces", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const { workspace_id, person_id } = owner;
  const send = (key: string, text = key) =>
    server.inside.shared(notifications).notify({ workspace_id, person_id, category: "team", key, text });
  for (const key of ["a", "b", "c"]) send(key);
  assert.deepEqual(await dataOf(owner.post("/v1/notifications/read", { keys: ["a", "b"] })), { unread: 1 });
  // The same key replaces the notice instead of adding one: it gets the new text, is unread again
  // and moves to the front.
  send("a", "a again");
  await server.restart();

  const first = await bellOf(owner, "?limit=2");
  // Unread are "a again" and "c"; "b" was read and is left for the second page.
  assert.deepEqual([first.items.map(({ text }) => text), first.unread], [["a again", "c"], 2]);
  const rest = await bellOf(owner, `?cursor=${first.next_cursor}`);
  // The test clock hasn't moved, so the time "b" was read still equals now. A missing cursor marks
  // the last page.
  assert.deepEqual([rest.items.map(({ read_at }) => read_at), rest.next_cursor], [[server.now()], undefined]);
  for (const other of [await server.addPerson(), await server.addBrand()]) assert.deepEqual(await textsOf(other), []);
  // Without keys the whole list is marked as read.
  assert.deepEqual(await dataOf(owner.post("/v1/notifications/read")), { unread: 0 });
});

test("an alert follows its card, and stays read", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const { cards } = brandOf(server);
  // The key ties the alert to its card: raising it again under the same key updates that card and
  // its one notice.
  const raise = (dedupe_key: string, title: string, payload: ApprovalInput["payload"]) =>
    cards.propose({
      ...personalCard(owner.person_id, owner.person_id),
      kind: "system_alert",
      role_id: "common.owner",
      subject: { object: { type: "connection", id: dedupe_key } },
      summary: title,
      dedupe_key,
      title,
      payload,
    });
  const seen = async () =>
    (await bellOf(owner)).items.map(({ text, href, urgent, read_at }) => [text, href, urgent, read_at !== undefined]);

  await raise("mail", " 邮箱断了 ", { urgent: true, open_path: "/settings/mail" });
  assert.deepEqual(await seen(), [["邮箱断了", "/settings/mail", true, false]]);
  await dataOf(owner.post("/v1/notifications/read"));
  // A path that begins with two slashes would lead a browser to another host, so it yields no
  // link. Unlike a notice sent again under its key, the changed alert stays read.
  await raise("mail", "邮箱还没连上", { open_path: "//elsewhere.example" });
  assert.deepEqual(await seen(), [["邮箱还没连上", undefined, undefined, true]]);

  const shop = await raise("shop", "店铺断了", {});
  assert.equal((await bellOf(owner)).unread, 1);
  // Withdrawing the card marks its notice as read but leaves it in the list.
  await cards.withdraw(shop.id, owner.person_id);
  assert.deepEqual((await seen())[0], ["店铺断了", undefined, undefined, true]);
});

test("a person is reminded once of a card that expires tomorrow", async (t) => {
  const server = await startTestServer(t, { features: [sample] });
  const { owner } = server;
  const { id } = await dataOf(owner.post<{ id: string }>("/v1/sample/drafts"));
  // Three days ahead: after one day 48 hours are left and nothing is said; after another 25 hours
  // 23 are left and the reminder comes.
  await brandOf(server).cards.retime(id, new Date(Date.parse(server.now()) + 3 * DAY_MS).toISOString());
  await server.advance(DAY_MS);
  assert.deepEqual(await textsOf(owner), []);
  await server.advance(DAY_MS + HOUR_MS);
  assert.deepEqual(await textsOf(owner), ["1 张卡明天过期"]);
  await dataOf(owner.post("/v1/notifications/read"));
  await server.restart();
  // The card is still about to expire, so only a stored mark can keep the reminder from coming
  // twice across the restart.
  await server.advance(HOUR_MS);
  assert.equal((await bellOf(owner)).unread, 0);
});

for (const isWatching of [false, true]) {
  test(`the end of a long run is ${isWatching ? "no news to who watches it" : "announced"}`, async (t) => {
    // The model's answer is held back, so the run stays open until the test has moved the clock.
    const answer = Promise.withResolvers<{ text: string }>();
    const { server, owner, model } = await startWithModel(t, [() => answer.promise]);
    const { id } = await openMatter(owner, "找一盏灯");
    // The run must have reached the model before the minute passes. Otherwise the minute might not
    // count as part of the run, and a short run isn't announced.
    await model.received(1);
    await server.advance(60_000);
    // Opened before the answer is released, so the person is already watching when the run ends.
    if (isWatching) await liveOf(owner, id);
    answer.resolve({ text: "找到了" });
    await server.waitForEvent("run.completed");
    await server.advance(0);
    assert.deepEqual(await textsOf(owner), isWatching ? [] : ["「A matter」跑完了"]);
  });
}

test("the end of a run that a customer's message started is no news", async (t) => {
  const answer = Promise.withResolvers<{ text: string }>();
  const { server, owner, model } = await startWithModel(t, [() => answer.promise]);
  const { person_id, assignment_id } = owner;
  const matters = (await brandOf(server).use(work)).work;
  // The run is as long as the announced one above and nobody watches it, so the empty bell is due
  // to the conversation it belongs to.
  const { id } = matters.createMatter({ kind: "conversation", title: "与 Ann 的往来", position_id: assignment_id });
  await matters.run(id, { person_id, assignment_id, brief: "Where is my order?" });
  await model.received(1);
  await server.advance(60_000);
  answer.resolve({ text: "在路上" });
  await server.waitForEvent("run.completed");
  await server.advance(0);
  assert.deepEqual(await textsOf(owner), []);
});

test("which ends of a run are news", () => {
  // Five minutes, completed, with a blank title: news by itself, so a case that gives undefined
  // does so because of the field it changes.
  const end: RunEndRecord = {
    person_id: "p",
    matter_id: "m",
    matter_title: " ",
    outcome: "completed",
    started_at: "2026-03-02T02:00:00Z",
    ended_at: "2026-03-02T02:05:00Z",
  };
  const cases: [Partial<RunEndRecord>, string | undefined][] = [
    [{ quiet: true }, undefined],
    [{ ended_at: "2026-03-02T02:00:05Z" }, undefined],
    [{ ended_at: "never" }, undefined],
    [{ outcome: "failed", ended_at: "never", quiet: true }, "「这件事」没跑成"],
    [{ outcome: "stopped", reason: "user" }, undefined],
    [{ outcome: "stopped", reason: "update" }, undefined],
    [{ outcome: "stopped", reason: "idle", matter_title: "长".repeat(40) }, `「${"长".repeat(24)}…」被停下了`],
  ];
  for (const [change, text] of cases) assert.equal(runEndedNotification("w", { ...end, ...change })?.text, text);
});

test("amounts and minutes are whole, and never below their least", () => {
  const left = [-3.7, 12.9].map((available) => creditsLowNotification("w", "p", available).text.split("还剩 ")[1]);
  const minutes = [20_000, 150_000].map((waitMs) => /等了 (\S+) 分钟/.exec(zudReasonOf("timeout", waitMs))?.[1]);
  // Credits are cut down and stop at zero: -3.7 gives 0 and 12.9 gives 12. Waiting time goes the
  // other way: 20 seconds count as 1 minute and 2.5 minutes as 3.
  assert.deepEqual([...left, ...minutes], ["0", "12", "1", "3"]);
});

test("write review is a position's own, and outlasts a restart", async (t) => {
  const server = await startTestServer(t);
  const [clerk, colleague] = [await server.addPerson(), await server.addPerson()];
  // The setting is stored under the position, which is the person's assignment id; the clerk's is
  // used unless another client is given.
  const setting = (on: boolean, { assignment_id } = clerk) => ({ position_id: assignment_id, review_before_send: on });
  // Switched on twice, to show that repeating it is harmless and doesn't toggle it back.
  for (let time = 0; time < 2; time += 1) await dataOf(clerk.put("/v1/write-review", { on: true }));
  await server.restart();
  assert.deepEqual(await dataOf(clerk.get("/v1/write-review")), setting(true));
  assert.deepEqual(await dataOf(colleague.get("/v1/write-review")), setting(false, colleague));
  assert.deepEqual(await dataOf(clerk.put("/v1/write-review", { on: false })), setting(false));
});
