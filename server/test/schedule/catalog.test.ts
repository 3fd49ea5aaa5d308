/*
 * Checks how the server deals with schedules that resemble each other, and who gets to know of
 * them. A look-alike is refused at first, made once a reason is given, and then shows up in the
 * catalogue, in the list of duplicate pairs and, without a reason, in the weekly review. The last
 * test turns a personal schedule into the company's through an approved card, and asks a
 * colleague's secretary before and after.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { CatalogEntry } from "@plenvaro/api";
import { membersOf } from "@plenvaro/contracts/cards";
import { addressedToHolder } from "../../src/schedule/holder-card.ts";
import { secretary } from "../../src/secretary/feature.ts";
import { dataOf, startTestServer, type Caller } from "../../src/testing/index.ts";
import { work } from "../../src/work/feature.ts";
import { brandOf } from "../runs/run-kit.ts";
import { AT_NINE, decide, setTask } from "./kit.ts";

test("a second schedule like the first is refused, and made with a reason that the catalogue shows", async (t) => {
  const server = await startTestServer(t);
  const [{ owner }, member, elsewhere] = [server, await server.addPerson(), await server.addBrand()];
  const first = `schedule:${(await setTask(owner, "每天检查库存")).id}`;
  await setTask(member, "写广告日报");
  // The same title goes through in another brand, so only schedules of one's own brand count as
  // look-alikes.
  await setTask(elsewhere, "每天检查库存");
  const twin = { title: "每天检查一下库存", trigger: AT_NINE };
  const { error } = await member.post("/v1/schedules", twin);
  assert.partialDeepStrictEqual(error, { code: "similar_exists", details: { candidates: [{ id: first }] } });
  // A reason of two characters is turned down as a bad request, while the full sentence below is
  // accepted.
  assert.equal((await member.post("/v1/schedules", { ...twin, duplicate_ack: { reason: "不同" } })).status, 400);

  const reason = "这条看的是欧洲仓的库存";
  const second = `schedule:${(await setTask(member, twin.title, { duplicate_ack: { reason } })).id}`;
  // The listing comes after a restart, so the reason must have been stored and not just held in
  // memory.
  await server.restart();
  const listed = await dataOf(owner.get<CatalogEntry[]>("/v1/catalog?q=库存"));
  assert.deepEqual(
    listed.map((entry) => [entry.id, entry.reason_for_duplicate]),
    [
      [first, undefined],
      [second, reason],
    ],
  );

  const pairs = async () => (await dataOf(owner.get<unknown[]>("/v1/catalog/duplicates"))).length;
  assert.equal(await pairs(), 1);
  // A member can't mark the owner's schedule as superseded, but can do so with their own, which
  // takes the pair off the list. Deleting the mark brings the pair back, so the count goes 1, 0,
  // 1.
  assert.equal((await member.post(`/v1/catalog/${first}/supersede`, { by: second })).status, 403);
  await dataOf(member.post(`/v1/catalog/${second}/supersede`, { by: first }));
  assert.equal(await pairs(), 0);
  await dataOf(member.delete(`/v1/catalog/${second}/supersede`));
  assert.equal(await pairs(), 1);
});

test("a week's review names the person's own look-alikes, unless somebody said why both are needed", async (t) => {
  const server = await startTestServer(t);
  const [{ owner }, member] = [server, await server.addPerson()];
  const first = await setTask(owner, "每天检查库存");
  await setTask(owner, "每天检查一下库存", { duplicate_ack: { reason: "这条看的是欧洲仓的库存" } });
  // This one starts under an unrelated title and is renamed afterwards. It thus becomes a twin of
  // the first without any reason having been asked for.
  const renamed = await setTask(owner, "写广告日报");
  await dataOf(owner.patch(`/v1/schedules/${renamed.id}`, { title: "每天检查库存" }));
  const { reviewAsOf } = await brandOf(server).use(work);
  const foundFor = async (person: Caller) => (await reviewAsOf(person, "week", server.now())).duplicates;
  const ids = (await foundFor(owner))?.map(({ a, b }) => [membersOf(a).id, membersOf(b).id]);
  // Only the first and the renamed schedule form a pair, as the one with a stated reason is left
  // out. For the member, who has no schedules, the field is undefined and not an empty list.
  assert.deepEqual(ids, [[`schedule:${first.id}`, `schedule:${renamed.id}`]]);
  assert.equal(await foundFor(member), undefined);
});

test("a colleague's secretary knows a personal schedule once a card has made it the company's", async (t) => {
  const server = await startTestServer(t);
  const [{ owner, inside }, member] = [server, await server.addPerson()];
  const brand = inside.brands.forWorkspace(owner.workspace_id);
  const entry_id = `schedule:${(await setTask(owner, "每天检查库存")).id}`;
  // Kept as a function because the same question is asked twice: before the card the colleague
  // gets nothing, after its approval the one entry.
  const tools = () => inside.shared(secretary).existingTools?.(brand, member.person_id, "帮我检查库存");
  assert.deepEqual(await tools(), []);
  const card = await brand.cards.propose({
    ...addressedToHolder(owner.person_id),
    kind: "policy_change",
    title: "给全公司用",
    summary: "这条定时大家都用得上",
    payload: { form: "catalog_promotion", entry_id },
    proposer: { kind: "system", id: "test" },
    subject: { object: { type: "catalog_entry", id: entry_id } },
  });
  await decide(server, owner, card.id, "approve");
  assert.deepEqual(await tools(), [{ id: entry_id, title: "每天检查库存" }]);
});
