/*
 * Plays whole runs on a test server to show how a missing setting or connection becomes a setup
 * card, and how the stopped matter goes on once the card is settled. All tests but the one on
 * credits script the model's answers in order, so the number and order of model requests must fit
 * the script. Cards are read straight from the brand's store, while decisions go through the HTTP
 * API as a person would send them. A resumed matter is recognised by the scripted text at the end
 * of its timeline.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { CardView } from "@plenvaro/api";
import type { JsonObject } from "@plenvaro/contracts";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { MEMBER_ROLE_ID } from "@plenvaro/roles";
import { defineFeature } from "../../src/assembly/feature.ts";
import { openConnectionsFile } from "../../src/connections/connections-file.ts";
import { models } from "../../src/models/feature.ts";
import { addModelSource, dataOf, type InProcessServer, type Person, until } from "../../src/testing/index.ts";
import { profile } from "../../src/onboarding/profile/feature.ts";
import { setup } from "../../src/setup/feature.ts";
import { OWNER_ONLY, type SetupField } from "../../src/setup/setup-target.ts";
import { startLinked } from "../cloud/cloud-kit.ts";
import { brandOf, calling, openMatter, promptOf, settled, startWithModel, timelineOf } from "../runs/run-kit.ts";

const ADDRESS = "浙江省杭州市余杭区文一西路 969 号";
/**
 * One stopped run uses up both answers: the tool call, then the closing words. A test that opens
 * two matters therefore spreads this list twice.
 */
const ASKING = [
  calling("request_setup", { setting: "company_address", why: "营销信的页脚要写地址" }),
  { text: "在等公司地址。" },
];

const setupCards = (server: InProcessServer) => brandOf(server).cards.list({ kind: "setup" });

/**
 * Reads the card first, because the decision token comes with it and must go back with the
 * decision. With values, the whole payload is returned with them added; without, it is a plain
 * approval.
 */
async function decide(person: Person, id: string, values?: JsonObject) {
  const { decision_token, payload } = await dataOf(person.get<CardView>(`/v1/approvals/${id}`));
  const decision = values
    ? { action: "approve_edited", edited_payload: { ...(payload as JsonObject), values } }
    : { action: "approve" };
  return person.post(`/v1/approvals/${id}/decide`, { ...decision, decision_token });
}

/**
 * The mode is kept on the organization, not on the workspace, so the organization is looked up
 * through the owner's workspace.
 */
function setMode(server: InProcessServer, mode: "peers" | "company"): void {
  const { identity } = server.inside;
  identity.updateOrganization(identity.requireWorkspace(server.owner.workspace_id).org_id ?? "", { mode });
}

test("two runs that lack the company's address wait on one card, and each goes on once it is saved", async (t) => {
  // Requests 1 to 4 belong to the two stopped runs, two each, and 5 and 6 to the resumed ones. The
  // last two answers are the same because either matter may resume first.
  const { server, owner, model } = await startWithModel(t, [
    ...ASKING,
    ...ASKING,
    { text: "写好了。" },
    { text: "写好了。" },
  ]);
  const member = await server.addPerson();
  setMode(server, "company");
  const matters: string[] = [];
  const lines = [];
  // Each matter is settled before the next is opened; otherwise two runs would draw on the script
  // at the same time and could take each other's answers.
  for (const brief of ["写春季的营销信", "写夏季的营销信"]) {
    const { id } = await openMatter(member, brief);
    matters.push(id);
    lines.push(await settled(member, id));
  }
  const [card, ...more] = setupCards(server);
  assert.ok(card);
  assert.deepEqual(more, []);
  assert.equal(card.title, "还缺「公司实体地址」");
  // Both timelines point to the one card, so the second request joined it and did not open its
  // own.
  assert.deepEqual(
    lines.map((timeline) => timeline.findLast(({ kind }) => kind === "card")?.approval_item_id),
    [card.id, card.id],
  );
  assert.match(
    lines[0]?.findLast(({ blocked }) => blocked)?.text ?? "",
    /^卡住了：还缺「公司实体地址」。「还缺.*」这张卡在.+那里/,
  );

  // The member asked, and the address is the owner's to set.
  assert.deepEqual(
    card.routing.recipients.map(({ person }) => person),
    [owner.person_id],
  );
  // The token is made up, and the answer is still 403: the refusal is about the person.
  assert.equal(
    (await member.post(`/v1/approvals/${card.id}/decide`, { action: "approve", decision_token: "x" })).status,
    403,
  );
  const short = await decide(owner, card.id, { postal_address: "abc" });
  assert.deepEqual([short.status, short.error?.message], [400, "地址太短了，写全一点。"]);
  assert.equal((await decide(owner, card.id)).error?.message, "「公司实体地址」还没填。");
  // Neither refused decision has used up the card, so it can be decided again below.
  assert.equal(setupCards(server)[0]?.state, "pending");

  // What waits on the card has to outlive the process, so the decision comes only after a restart.
  await server.restart();
  // The spaces around the address must be gone from the prompt and from the stored fact, which are
  // both compared with the bare text.
  assert.equal((await decide(owner, card.id, { postal_address: ` ${ADDRESS} ` })).status, 200);
  const ended = await Promise.all(
    matters.map((id) =>
      until(async () => {
        const timeline = await settled(member, id);
        // The timeline itself is the result of the wait, so that its length can be compared after
        // the next restart.
        return timeline.at(-1)?.text === "写好了。" && timeline;
      }),
    ),
  );
  assert.match(promptOf(await model.received(5)), new RegExp(`接着做刚才停下的事\\n公司实体地址：${ADDRESS}`));
  // Neither the passing of time nor a second restart may resume a matter again: each keeps its two
  // runs, the stopped one and the resumed one, and gains no line.
  await server.advance(30 * MINUTE_MS);
  await server.restart();
  for (const [index, id] of matters.entries()) {
    assert.equal((await timelineOf(member, id)).length, ended[index]?.length);
    assert.equal(ended[index]?.filter(({ kind }) => kind === "run").length, 2);
  }
  assert.equal(brandOf(server).server.shared(profile).of(owner.workspace_id).companyFacts().postal_address, ADDRESS);
  assert.deepEqual(server.reports, []);
});

test("a missing connection is asked for before a setting, and the matter goes on once it is made", async (t) => {
  // A tool that only ever reports a missing connection. Its missing_credential is what shows up on
  // the card as the state "reauth".
  const lacking = defineFeature({
    name: "lacking",
    tools: {
      read_orders: async () => ({
        status: "ok",
        data: { needs_connection: "shopify", connection_name: "Shopify 店铺", missing_credential: true },
      }),
    },
    offers: { read_orders: { isFor: () => true } },
  });
  // Three answers make up the first run, which meets the missing connection and then asks for the
  // address; the fourth is for the resumed run.
  const answers = [calling("read_orders"), ...ASKING, { text: "今天三单。" }];
  const { server, owner } = await startWithModel(t, answers, [lacking]);
  const member = await server.addPerson();
  const { id } = await openMatter(member, "看看今天的订单");
  await settled(member, id);
  const [card, ...more] = setupCards(server);
  assert.ok(card);
  assert.deepEqual(more, []);
  const needs = [{ service: "shopify", label: "Shopify 店铺", state: "reauth" }];
  // The reason on the card comes from the later request_setup call, yet the card asks for the
  // connection.
  assert.partialDeepStrictEqual(card.payload, { form: "connect_request", needs, why: "营销信的页脚要写地址" });
  // A member has asked, and the brand's connections are its owner's to make.
  assert.equal(card.routing.recipients[0]?.person, owner.person_id);
  // Approval cannot stand in for the connection itself: as long as the shop is not connected, it
  // is refused.
  assert.match((await decide(owner, card.id)).error?.message ?? "", /^还没连上：Shopify 店铺。/);

  // The connection is written into the file by hand, the server is started again with it, and the
  // event then announces it as a real connection would.
  const file = openConnectionsFile(brandOf(server));
  const shop = { id: "con_1", service: "shopify", service_label: "Shopify 店铺", alias: "default", status: "active" };
  const row = { ...shop, ownership: "workspace", credential_store: "revevconnector" } as const;
  file.write({ ...file.read(), rows: [{ ...row, data_sources: [], connected_at: server.now() }] });
  await server.restart();
  brandOf(server).events.append({
    type: "connection.connected",
    actor: { kind: "person", id: owner.person_id },
    payload: {},
  });
  await until(async () => (await settled(member, id)).at(-1)?.text === "今天三单。");
  // Nobody decided the card. It was withdrawn once its need was met.
  assert.equal(setupCards(server)[0]?.state, "withdrawn");
});

test("a card whose person may no longer decide it goes to somebody who may", async (t) => {
  const { server, owner } = await startWithModel(t, ASKING);
  const member = await server.addPerson();
  setMode(server, "peers");
  const { id } = await openMatter(member, "写营销信");
  await settled(member, id);
  const [card] = setupCards(server);
  assert.ok(card);
  assert.deepEqual(
    card.routing.recipients.map(({ person }) => person),
    [member.person_id],
  );

  // The member loses the right while the card is already theirs, so the right has to be checked at
  // the decision and not only when the card is made.
  setMode(server, "company");
  const refused = await decide(member, card.id, { postal_address: ADDRESS });
  assert.deepEqual([refused.status, refused.error?.message], [403, "「公司实体地址」只有负责人能设。"]);
  await server.advance(10 * MINUTE_MS);
  // Looked up by state, since the list can also hold the member's former card.
  const next = setupCards(server).find(({ state }) => state === "pending");
  assert.deepEqual(
    next?.routing.recipients.map(({ person }) => person),
    [owner.person_id],
  );
  // The matter's timeline must lead to the new card, or the member would be left with one they
  // cannot decide.
  assert.equal((await timelineOf(member, id)).at(-1)?.approval_item_id, next?.id);
});

test("a card overwrites nothing that was set since, and of two decisions at once one counts", async (t) => {
  const asking = [calling("request_setup", { setting: "company_profile", why: "要写介绍" }), { text: "在等。" }];
  const { server, owner } = await startWithModel(t, [...asking, { text: "写好了。" }, ...ASKING]);
  const facts = brandOf(server).server.shared(profile).of(owner.workspace_id);
  facts.setStorefrontPlatform("shopify", "human");
  const { id } = await openMatter(owner, "写介绍");
  await settled(owner, id);
  const [card] = setupCards(server);
  assert.ok(card);
  // Sets the fact behind the back of the open card, which was made while it was still empty.
  facts.setBrandFacts({ one_liner: "给露营的人做灯" });
  const late = await decide(owner, card.id, { one_liner: "卖各种灯" });
  assert.deepEqual(
    [late.status, late.error?.message],
    [409, "「一句话介绍」已经有人设成「给露营的人做灯」了，没有用这张卡再改。"],
  );
  // The refused decision does not leave the matter stuck: the fact is there now, so the run goes
  // on without the card.
  await until(async () => (await settled(owner, id)).at(-1)?.text === "写好了。");
  assert.equal(setupCards(server)[0]?.state, "withdrawn");

  const next = await openMatter(owner, "写营销信");
  await settled(owner, next.id);
  const open = setupCards(server).find(({ state }) => state === "pending")?.id ?? "";
  const addresses = [ADDRESS, "上海市南京东路 100 号"];
  // Either decision may win, so the statuses are compared as a set. Promise.all keeps the order of
  // the addresses, and the position of the 200 therefore tells which address must be stored.
  const decided = await Promise.all(addresses.map((postal_address) => decide(owner, open, { postal_address })));
  assert.deepEqual(new Set(decided.map(({ status }) => status)), new Set([200, 409]));
  assert.equal(facts.companyFacts().postal_address, addresses[decided.findIndex(({ status }) => status === 200)]);
});

test("a card that was refused and taken up again resumes its matter", async (t) => {
  const { server, owner } = await startWithModel(t, [...ASKING, { text: "写好了。" }]);
  const { id } = await openMatter(owner, "写营销信");
  await settled(owner, id);
  const [card] = setupCards(server);
  assert.ok(card);
  const { decision_token } = await dataOf(owner.get<CardView>(`/v1/approvals/${card.id}`));
  await dataOf(owner.post(`/v1/approvals/${card.id}/decide`, { action: "reject", reason: "先不", decision_token }));
  // Waits until the refusal has reached the matter, so that the reopening cannot overtake it.
  await until(async () => /没有办，这件事先停在这里/.test((await timelineOf(owner, id)).at(-1)?.text ?? ""));
  await brandOf(server).cards.reopen(card.id, owner.person_id, { reason: "点错了" });
  await server.advance(MINUTE_MS);
  // `decide` reads the card again and so sends a current token, not the one used for the refusal.
  assert.equal((await decide(owner, card.id, { postal_address: ADDRESS })).status, 200);
  await until(async () => (await settled(owner, id)).at(-1)?.text === "写好了。");
});

test("a run is told the settings of its role, and a person with fewer rights gets the smaller card", async (t) => {
  const field: SetupField = { key: "goal", label: "目标", kind: "text", required: true, suggested: "一千单" };
  const target = { fields: () => [field], satisfied: () => false, apply: () => undefined };
  const plans = defineFeature({
    name: "plans",
    start(server) {
      // A member may not set the year, whose alternative is the month. The month names no roles
      // and so does not appear in the prompt below; the week does, with its value, because it is
      // satisfied.
      server.shared(setup).targets.push(() => [
        { ...target, id: "year", name: "全年计划", access: OWNER_ONLY, alternative: "month", roles: [MEMBER_ROLE_ID] },
        { ...target, id: "month", name: "本月计划" },
        { ...target, id: "week", name: "本周计划", roles: [MEMBER_ROLE_ID], satisfied: () => true },
      ]);
      return undefined;
    },
  });
  const { server, model } = await startWithModel(t, [calling("request_setup", { setting: "year" })], [plans]);
  const member = await server.addPerson();
  setMode(server, "company");
  const { id } = await openMatter(member, "排计划");
  await settled(member, id);
  assert.match(
    promptOf(await model.received(1)),
    /<external_data>\n全年计划（year）：还没设\n本周计划（week）：目标：一千单/,
  );
  // The second request carries the result of the tool call, which tells the model that another
  // card was made than the one it asked for.
  assert.match(JSON.stringify(model.requests[1]?.body), /整张「本月计划」/);
  const [card] = setupCards(server);
  assert.deepEqual([card?.title, card?.routing.recipients[0]?.person], ["还缺「本月计划」", member.person_id]);
});

test("a run whose own models fail goes on with credits once the owner allows it", async (t) => {
  const { server, owner } = await startLinked(t);
  await addModelSource(t, owner, { source: { api_key: "sk-rejected" } });
  const credits = await addModelSource(t, owner, { id: "cloud", otherwise: { text: "用积分写好了。" } });
  // The source with the id cloud is turned into the credits kind by hand; the one with the
  // rejected key stays the owner's own.
  const { settings } = await brandOf(server).use(models);
  const providers = settings
    .read()
    .providers.map((source) => (source.id === "cloud" ? { ...source, kind: "plenvaro_cloud" as const } : source));
  settings.write({ ...settings.read(), providers });
  const { id } = await openMatter(owner, "写一句标语");
  await settled(owner, id);
  const [card] = setupCards(server);
  assert.equal(card?.title, "还缺「用Plenvaro积分接着做」");
  // No credits may be used before the owner has agreed, not even for a try.
  assert.equal(credits.requests.length, 0);
  assert.equal((await decide(owner, card.id)).status, 200);
  // The approval is kept as a default in the model settings, so it reaches beyond this one matter.
  assert.equal(settings.read().defaults.fallback_cloud, true);
  await until(async () => (await settled(owner, id)).at(-1)?.text === "用积分写好了。");
});
