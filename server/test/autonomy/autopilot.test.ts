/*
 * Tests how a class of changes is handed to the agent and taken back, and how a brand's daily
 * reply cap is set. A small feature offers two autopilot scopes and gives the support role a
 * pricing action; the tests then stage price changes, approve them and move the server's clock.
 * Whether a freshly staged change is pending or auto-approved shows if the class is on. The cap is
 * tested apart, through its route and its file.
 */
import assert from "node:assert/strict";
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { test, type TestContext } from "node:test";
import type { AutopilotScopeView, AutoReplyCapSetting } from "@plenvaro/api/routes/autonomy";
import type { ChangeInput } from "@plenvaro/contracts";
import { defineFeature } from "../../src/assembly/feature.ts";
import { autonomy } from "../../src/autonomy/feature.ts";
import { cards } from "../../src/cards/feature.ts";
import { dataOf, sample, startTestServer } from "../../src/testing/index.ts";
import { WINDOW_MS } from "../cards/card-kit.ts";
import { brandOf, decide, questionsOf } from "./autonomy-kit.ts";

const WORDS = { title: "调价", grants: "AI 自己调价", kinds_label: "调价卡", keeps: "授权照旧" };

const scopes = defineFeature({
  name: "scopes",
  start(server) {
    const offered = server.shared(autonomy).autopilotScopes;
    offered.push(
      { ...WORDS, id: "price", change_kind: "sample_price" },
      { ...WORDS, id: "refund", change_kind: "refund" },
    );
    // The role is registered again with its own actions and a low-risk pricing action. Nothing is
    // added for refunds, and the first test expects that scope to be refused.
    const support = server.roles.roles.require("dtc.support");
    const reprice = { id: "reprice", change_kind: "sample_price", risk_class: "low", route_to: "role_holder" } as const;
    server.roles.roles.register({ ...support, actions: [...support.actions, { ...reprice, mandate: { caps: {} } }] });
    return undefined;
  },
});

async function startPricing(t: TestContext) {
  const server = await startTestServer(t, { features: [sample, scopes] });
  const ann = await server.addPerson({ role_id: "dtc.support" });
  const brand = () => brandOf(server, ann);
  // Members given here replace the defaults whole, so a test can vary one trait at a time. The
  // random target keeps changes from meeting on the same variant.
  const stage = async (members: Partial<ChangeInput> = {}, by = ann) => {
    const agent = { kind: "agent", id: by.assignment_id } as const;
    const staged = await brand().cards.stage({
      kind: "sample_price",
      role_id: "dtc.support",
      assignment_id: by.assignment_id,
      target: { type: "variant", id: crypto.randomUUID() },
      before: { price: 100 },
      after: { price: 110 },
      created_by: agent,
      mandate: { caps: {} },
      level: "L1",
      provenance: { seen: [] },
      approval: {
        title: "A new price",
        summary: "100 → 110",
        recipients: [{ person: by.person_id, via: "role_holder" }],
        proposer: { ...agent, assignment_id: by.assignment_id },
        rule: "role_holder",
      },
      ...members,
    });
    return staged.ok ? staged.approval : assert.fail(staged.message);
  };
  const approveChanges = async (count: number): Promise<void> => {
    for (let index = 0; index < count; index += 1) await decide(server, await stage());
    await server.advance(WINDOW_MS);
  };
  const turn = (on: boolean, scope = "price") => ann.put<AutopilotScopeView>(`/v1/autopilot/${scope}`, { on });
  return { server, ann, brand, stage, approveChanges, turn };
}

test("five unchanged approvals ask once, a yes hands the class over, and a failure takes it back", async (t) => {
  const { server, ann, brand, stage, approveChanges, turn } = await startPricing(t);
  assert.equal((await turn(true, "refund")).error?.message, "这条职责没有「refund」这一类全自动");
  // Four approvals are one short of five. Two more make six and a further one seven, yet there is
  // still a single question at its first revision.
  await approveChanges(4);
  const { code, message } = (await turn(true)).error ?? {};
  assert.deepEqual([code, message], ["conflict", "还不够条件：已经连着原样批了 4 张，还差 1 张"]);
  await approveChanges(2);
  await approveChanges(1);
  const [question, ...others] = questionsOf(brand());
  assert.ok(question);
  assert.deepEqual([question.title, question.revision, others], ["「调价」这一类，要交给 AI 全自动吗？", 1, []]);
  assert.equal((await stage()).state, "pending");

  await decide(server, question);
  await server.restart();
  assert.equal((await stage()).state, "auto_approved");
  // Each of these differs in one trait from the change that just passed. From 100 to 110 is 10
  // percent, above the cap of 5.
  const waiting: Partial<ChangeInput>[] = [
    { mandate: { caps: { max_change_pct: 5 } } },
    { risk_class: "medium" },
    { money: { amount: 5, currency: "USD" } },
    { created_by: { kind: "person", id: ann.person_id } },
  ];
  for (const members of waiting) assert.equal((await stage(members)).state, "pending", JSON.stringify(members));
  // A colleague in the same role still waits, since the class was handed over for one holder only.
  assert.equal((await stage({}, await server.addPerson({ role_id: "dtc.support" }))).state, "pending");

  // The change that passed alone after the restart is still to go out, and it meets the refusal
  // once the clock moves.
  (await brand().use(sample)).setPeer("refuse");
  await server.advance(WINDOW_MS);
  assert.equal((await server.waitForEvent("autopilot.turned_off")).actor.kind, "system");
  assert.equal((await stage()).state, "pending");
  const views = await dataOf(ann.get<AutopilotScopeView[]>("/v1/autopilot"));
  assert.deepEqual(
    views.map(({ id, on, streak }) => [id, on, streak]),
    [["price", false, 0]],
  );
});

test("turning off holds for a change on its way, and for a question that is still open", async (t) => {
  const { server, brand, stage, approveChanges, turn } = await startPricing(t);
  await approveChanges(5);
  const { since } = await dataOf(turn(true));
  await server.advance(1_000);
  // Turning on what is already on keeps the first time, although a second has passed.
  assert.equal((await dataOf(turn(true))).since, since);

  const { opts } = server.inside.shared(cards).txn.runtime;
  const { currentOf } = opts;
  // Turns the class off in the middle of staging, just before the current value is read, so the
  // change must notice a switch that was on when it began.
  opts.currentOf = (change) => dataOf(turn(false)).then(() => currentOf(change));
  assert.equal((await stage()).state, "pending");
  opts.currentOf = currentOf;

  // Turning the class on by hand left the question from the first five approvals open. A yes to it
  // now must not undo the turning off, and five fresh approvals bring a new question.
  const [old] = questionsOf(brand());
  await decide(server, old ?? assert.fail("no question"));
  assert.equal((await stage()).state, "pending");
  await approveChanges(5);
  assert.equal(questionsOf(brand()).length, 1);
});

test("the reply cap is a brand's own, its owner's to set, and in force only once it is written", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const capOf = async (person = owner) =>
    (await dataOf(person.get<AutoReplyCapSetting>("/v1/auto-reply-cap"))).daily_cap;
  const set = async (daily_cap: number, person = owner) =>
    (await person.put("/v1/auto-reply-cap", { daily_cap })).status;
  assert.deepEqual(
    [await set(0), await set(501), await set(9, await server.addPerson()), await set(40)],
    [400, 400, 403, 200],
  );
  await server.restart();
  assert.deepEqual([await capOf(), await capOf(await server.addBrand())], [40, 20]);

  // A directory in the file's place makes the write fail, so the answer is 500 and the cap in
  // force stays 40.
  const path = brandOf(server, owner).pathOf("auto-reply-cap.json");
  rmSync(path);
  mkdirSync(path);
  assert.deepEqual([await set(90), await capOf()], [500, 40]);
  rmSync(path, { recursive: true });
  // A file with version 2 is not taken over, and the cap falls back to the 20 that a new brand
  // has.
  writeFileSync(path, JSON.stringify({ version: 2, daily_cap: 40 }));
  await server.restart();
  assert.equal(await capOf(), 20);
});
