import assert from "node:assert/strict";
import { test } from "node:test";
import type { CreditCaps, MemberUsage } from "@plenvaro/api/routes/cloud/credits";
import type { DataTaskView, ItemsPage, SpendReport } from "@plenvaro/api/routes/cloud/data";
import type { BellPage } from "@plenvaro/api/routes/notifications";
import { membersOf } from "@plenvaro/contracts/cards";
import { DAY_MS, HOUR_MS, MINUTE_MS } from "@plenvaro/contracts/durations";
import { type Answer, dataOf, type Person, until } from "@plenvaro/server/testing";
import { link, startLinked } from "./cloud-kit.ts";

/**
 * The items are there only if the task ended while the request was still waiting.
 */
type Submitted = { task: DataTaskView; estimate_credits?: number } & Partial<ItemsPage>;

/** Two credits for each four. */
const FOUR_CREDITS = { capability: "leads.companies", input: { query: "tents" }, max_items: 8 };
/**
 * What is given in `more` overrides the standard purchase of 8 items for 4 credits. With 20 items
 * it would cost 10.
 */
const submit = (person: Person, more: object = {}) =>
  person.post<Submitted>("/v1/cloud/data/tasks", { ...FOUR_CREDITS, ...more });
const reasonOf = ({ error }: Answer<unknown>) => (error?.details as { reason?: string } | undefined)?.reason;

test("tasks submitted together stay within the day's cap, also after a restart", async (t) => {
  const { cloud, server, owner } = await startLinked(t);
  // Held tasks don't finish by themselves, so their reservations stay in force throughout the
  // test.
  cloud.data.holdsTasks = true;
  await dataOf(owner.put<CreditCaps>("/v1/cloud/data/caps", { per_day_credits: 10, per_action_credits: 50 }));
  // Two purchases make 8 of the 10 credits, and a third would make 12. Sent together, they get
  // this right only if checking and reserving can't be interleaved; otherwise all five would see
  // an empty day.
  const answers = await Promise.all([1, 2, 3, 4, 5].map(() => submit(owner)));
  const refused = answers.filter(({ status }) => status === 402);
  assert.deepEqual([answers.filter(({ status }) => status === 201).length, refused.length], [2, 3]);
  assert.deepEqual(refused.map(reasonOf), ["per_day_cap", "per_day_cap", "per_day_cap"]);
  assert.equal(cloud.data.tasks.size, 2);

  await server.restart();
  // The 8 reserved credits must have outlived the restart, or this purchase would pass. It is
  // refused before the cloud hears of it.
  const sixth = await submit(owner);
  assert.deepEqual([sixth.status, reasonOf(sixth)], [402, "per_day_cap"]);
  assert.equal(cloud.frame.requests.filter((line) => line === "POST /v1/data/tasks").length, 2);

  // What a task gives back belongs to the day on which it was reserved.
  await server.advance(DAY_MS);
  for (const task of cloud.data.tasks.values()) cloud.data.finish(task, "failed");
  await server.advance(HOUR_MS);
  // Both tasks failed, and their credits go back to yesterday. Booked on today, they would take
  // its count below zero.
  assert.equal((await dataOf(owner.get<{ day_spent_credits: number }>("/v1/cloud/data/caps"))).day_spent_credits, 0);
  assert.deepEqual(server.reports, []);
});

test("a result is fetched within the wait or collected later, and outlives the cloud's copy", async (t) => {
  const { cloud, server, owner } = await startLinked(t);
  const quick = await dataOf(submit(owner, { wait_ms: 2_000 }));
  assert.deepEqual([quick.task.status, quick.estimate_credits, quick.items?.length], ["succeeded", 4, 8]);

  // Without a wait the answer comes at once, with the task still running and no items. The server
  // collects the result later on its own.
  const slow = await dataOf(submit(owner));
  assert.deepEqual([slow.task.status, slow.items], ["running", undefined]);
  await server.advance(5 * MINUTE_MS);
  const collected = await server.waitForEvent("cloud.data_task_collected");
  assert.deepEqual(collected.payload, {
    task_id: slow.task.id,
    capability: "leads.companies",
    status: "succeeded",
    items: 8,
    credits: 4,
  });
  await server.advance(8 * DAY_MS);
  // Eight days on, the items come from the copy that the server kept when it collected them.
  const kept = await dataOf(owner.get<ItemsPage>(`/v1/cloud/data/tasks/${slow.task.id}/items`));
  assert.equal(kept.items.length, 8);
  // Two purchases of 4 credits leave 92 of the first 100.
  assert.equal(
    cloud.wallet.purseOf(cloud.frame.accounts.activeLinkOfWorkspace(owner.workspace_id)?.cloud_org_id ?? "").available,
    92,
  );
});

test("a task whose submission got no answer is found again and paid once", async (t) => {
  const { cloud, server, owner } = await startLinked(t);
  cloud.data.holdsTasks = true;
  // The cloud drops the connection without an answer. The pattern is anchored, so that only
  // submissions are hit and the task can still be looked up.
  cloud.frame.hangUp = /^POST \/v1\/data\/tasks$/;
  const idempotency_key = "tents-of-march";
  assert.equal((await submit(owner, { idempotency_key })).status, 503);
  const spent = () => dataOf(owner.get<{ day_spent_credits: number }>("/v1/cloud/data/caps"));
  // No answer doesn't mean that nothing was bought, so the 4 credits stay reserved.
  assert.equal((await spent()).day_spent_credits, 4);
  cloud.frame.hangUp = undefined;
  // The same key leads to the same task: the cloud still has one, and the day still counts 4
  // credits.
  const again = await dataOf(submit(owner, { idempotency_key }));
  assert.equal(cloud.data.tasks.size, 1);
  assert.equal((await spent()).day_spent_credits, 4);

  cloud.frame.hangUp = /^POST \/v1\/data\/tasks$/;
  // This time the caller gives no key, so the server has to find the task again without the
  // caller's help.
  assert.equal((await submit(owner)).status, 503);
  cloud.frame.hangUp = undefined;
  for (const task of cloud.data.tasks.values()) cloud.data.deliver(task);
  await server.advance(10 * MINUTE_MS);
  await server.advance(5 * MINUTE_MS);
  const events = server.inside.eventLog.readSync({
    workspace_id: owner.workspace_id,
    types: ["cloud.data_task_collected"],
  });
  // Comparing sets shows that each task was collected, and the count of 2 shows that none was
  // collected twice.
  assert.deepEqual(new Set(events.map(({ payload }) => membersOf(payload).task_id)), new Set(cloud.data.tasks.keys()));
  assert.equal(events.length, 2);
  assert.ok(cloud.data.tasks.has(again.task.id));
});

test("a purchase that is repeated after a lost answer buys nothing twice, and can't grow past a cap", async (t) => {
  const { cloud, server, owner } = await startLinked(t);
  cloud.data.holdsTasks = true;
  await dataOf(owner.put<CreditCaps>("/v1/cloud/data/caps", { per_day_credits: 10 }));
  const spent = async () =>
    (await dataOf(owner.get<{ day_spent_credits: number }>("/v1/cloud/data/caps"))).day_spent_credits;

  // The gateway on the way gave up, but the cloud has taken the task.
  cloud.frame.gatewayTimeout = /^POST \/v1\/data\/tasks$/;
  // Here the key travels in a header, while the test before puts it into the body.
  const keyed = owner.with({ "idempotency-key": "tents" });
  const buy = () => keyed.post<Submitted>("/v1/cloud/data/tasks", FOUR_CREDITS);
  const lost = await buy();
  assert.deepEqual([lost.status, reasonOf(lost)], [503, "unanswered"]);
  cloud.frame.gatewayTimeout = undefined;
  const again = await Promise.all([buy(), buy()]);
  // Both repeats must give the id of one and the same task. With a second task at the cloud, the
  // expected list would have four entries.
  assert.deepEqual(
    again.map(({ data }) => data.task.id),
    [...cloud.data.tasks.keys(), ...cloud.data.tasks.keys()],
  );
  // Now that it is known here, the cloud isn't even asked to sell.
  assert.equal((await buy()).status, 201);
  // Four purchases with one key have reached the cloud as just two requests.
  assert.equal(cloud.frame.requests.filter((line) => line === "POST /v1/data/tasks").length, 2);
  assert.equal(await spent(), 4);

  // This one never reached it.
  cloud.frame.outage = /^POST \/v1\/data\/tasks$/;
  const idempotency_key = "more-tents";
  assert.equal((await submit(owner, { idempotency_key, max_items: 2 })).status, 503);
  cloud.frame.outage = undefined;
  // The first try reserved 1 credit for 2 items. With the same key but 20 items the purchase would
  // cost 10, and together with the 4 already spent it passes the cap. A known key must not let it
  // skip the check.
  assert.equal(reasonOf(await submit(owner, { idempotency_key, max_items: 20 })), "per_day_cap");
  assert.deepEqual([await spent(), cloud.data.tasks.size], [5, 1]);
  await server.advance(10 * MINUTE_MS);
  // Once the search shows that the cloud never took the task, its reserved credit is given back
  // and 5 becomes 4.
  assert.equal(await spent(), 4);
});

test("a call that is repeated after a lost answer is paid once", async (t) => {
  const { cloud, owner } = await startLinked(t);
  const { cloud_org_id = "" } = cloud.frame.accounts.activeLinkOfWorkspace(owner.workspace_id) ?? {};
  const keyed = owner.with({ "idempotency-key": "profile" });
  const buy = () =>
    keyed.post("/v1/cloud/data/call", { capability: "web.company_profile", input: { domain: "a.example" } });
  cloud.frame.hangUp = /data\/call$/;
  assert.equal((await buy()).status, 503);
  cloud.frame.hangUp = undefined;
  // The call costs 2 credits. After both tries 98 are left, where a second payment would leave 96.
  assert.deepEqual([(await buy()).status, cloud.wallet.purseOf(cloud_org_id).available], [200, 98]);
});

test("a server that stops answers those who wait for a result", async (t) => {
  const { cloud, server, owner } = await startLinked(t);
  cloud.data.holdsTasks = true;
  const waiting = submit(owner, { wait_ms: 60_000 });
  // The submission must have reached the cloud before the stop, otherwise there would be no task
  // to report on.
  await until(() => cloud.frame.requests.find((line) => line === "POST /v1/data/tasks"));
  await server.stop();
  assert.equal((await waiting).data.task.status, "running");
});

test("where data comes from is the company's choice, until a brand stops following it", async (t) => {
  const { cloud, server, owner } = await startLinked(t);
  const second = await server.addBrand();
  link(cloud, server, second);
  const setSources = (person: Person, disabled: string[]) =>
    person.put("/v1/cloud/data/sources", { capability: "leads.companies", order: ["own", "plenvaro"], disabled });
  // A brand that follows the company can't set its own sources, so this is refused.
  assert.equal((await setSources(second, [])).status, 400);
  await dataOf(setSources(owner, ["plenvaro"]));
  // The owner's choice holds for the second brand too, although it was never set there.
  assert.deepEqual([reasonOf(await submit(owner)), reasonOf(await submit(second))], ["sources_off", "sources_off"]);
  await dataOf(second.put("/v1/models/inherit", { inherit_org: false }));
  assert.equal((await submit(second)).status, 201);
  await dataOf(setSources(second, ["plenvaro"]));
  await dataOf(setSources(owner, []));
  // The brands now have opposite settings, and neither change has touched the other.
  assert.deepEqual([(await submit(owner)).status, reasonOf(await submit(second))], [201, "sources_off"]);
});

test("the owner is told once that the credits run low, and again after they have risen", async (t) => {
  const { cloud, server, owner } = await startLinked(t);
  const { cloud_org_id = "" } = cloud.frame.accounts.activeLinkOfWorkspace(owner.workspace_id) ?? {};
  const told = async (change: number) => {
    cloud.wallet.move(cloud_org_id, change);
    // The balance is kept for a while, so time must pass before the change in the wallet shows.
    await server.advance(MINUTE_MS);
    await dataOf(owner.get("/v1/cloud/credits"));
    const { items } = await dataOf(owner.get<BellPage>("/v1/notifications"));
    // Marks everything as read, so that the next call returns only what is new.
    await dataOf(owner.post("/v1/notifications/read"));
    return items.flatMap(({ text, read_at }) => (text.includes("积分") && read_at === undefined ? [text] : []));
  };
  // From 100 credits, 90 less leaves 10 and brings the notice. At 9 it isn't repeated. The rise to
  // 59 makes it ready again, so the second fall to 9 is told once more.
  assert.deepEqual(await told(-90), ["Plenvaro积分快用完了，还剩 10"]);
  assert.deepEqual(await told(-1), []);
  assert.deepEqual(await told(50), []);
  assert.deepEqual(await told(-50), ["Plenvaro积分快用完了，还剩 9"]);
});

test("a call's price, an unreachable cloud, and what each member sees of the month", async (t) => {
  const { cloud, server, owner } = await startLinked(t);
  const member = await server.addPerson({ name: "Lin" });
  const profile = { capability: "web.company_profile", input: { domain: "tents.example" } };
  const { items, spend } = await dataOf(
    member.post<{ items: unknown[]; spend: SpendReport }>("/v1/cloud/data/call", profile),
  );
  assert.deepEqual([items.length, spend.actual_credits, spend.day_spent_credits], [1, 2, 2]);
  const off = await member.post("/v1/cloud/data/call", { ...profile, capability: "ai_answer.claude" });
  // A capability that isn't open is refused without a charge, so the month below still stands at 2
  // credits.
  assert.deepEqual([off.status, off.error?.message], [501, "「Claude 怎么回答」现在没有开通，这一次没有扣积分。"]);

  const usageOf = (person: Person) => dataOf(person.get<MemberUsage>("/v1/cloud/usage"));
  const own = await usageOf(member);
  assert.deepEqual(
    own.rows.map(({ name, credits }) => [name, credits]),
    [["Lin", 2]],
  );
  // The owner sees every member, including a row for the owner, who has bought nothing. The member
  // above sees only one row.
  assert.deepEqual(
    new Set((await usageOf(owner)).rows.map(({ key }) => key)),
    new Set([owner.person_id, member.person_id]),
  );

  const credits = () => dataOf(owner.get<{ reason?: string; month_credits?: number }>("/v1/cloud/credits"));
  assert.equal((await credits()).month_credits, 2);
  // Lets the balance read just before grow old. Otherwise the server could answer from it and not
  // notice that the cloud is gone.
  await server.advance(MINUTE_MS);
  await cloud.close();
  const asked = cloud.frame.requests.length;
  assert.equal((await credits()).reason, "暂时取不到余额（云上连不通或者令牌被撤了）。稍后再看一眼。");
  assert.equal((await credits()).reason, "暂时取不到余额（云上连不通或者令牌被撤了）。稍后再看一眼。");
  assert.equal(cloud.frame.requests.length, asked);
  // The request never left, so it doesn't count.
  assert.equal((await member.post("/v1/cloud/data/call", profile)).status, 503);
  assert.equal((await dataOf(owner.get<{ day_spent_credits: number }>("/v1/cloud/data/caps"))).day_spent_credits, 2);
});
