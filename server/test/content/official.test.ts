/*
 * Publishes content to a test server and follows it from the offer of an update to the text that a
 * person or a model run gets. The tests start from startLinkedCompany, publish a version, call
 * check so that the server takes notice, and then apply, skip, decide or roll back, over the
 * routes or through a card. Where a card was decided, server.advance(0) gives the outcome its turn
 * before it is read. Restarts in between show that an outcome was kept on disk and not just in
 * memory.
 */
import assert from "node:assert/strict";
import { cpSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import type { OfficialDiff, PositionUpdateView } from "@plenvaro/api/routes/content/port";
import { BUNDLED_ROLES } from "@plenvaro/roles";
import { ROLE_CONTENT_SCHEMA } from "@plenvaro/roles/documents";
import { personaTextIn, withSections } from "@plenvaro/roles/personas";
import { type ContentItem, ContentStore } from "@plenvaro/skills/content";
import { shippedPosition } from "../../src/content/official/payloads.ts";
import { knowledge } from "../../src/knowledge/feature.ts";
import { positions } from "../../src/positions/feature.ts";
import { skills } from "../../src/skills/feature.ts";
import { addModelSource, type Client, dataOf, givePosition, scratchDirectory } from "../../src/testing/index.ts";
import { cardAt, decide } from "../cards/card-kit.ts";
import { openMatter, promptOf, settled } from "../runs/run-kit.ts";
import { CARE, careOf, rewordStructure, startWithContent, structureFor, UPDATES } from "./content-kit.ts";

const POSITION = `${UPDATES}/positions/customer-care`;
/**
 * 7 × 24 × 3,600,000 = 604,800,000 ms. It is handed to server.advance, so the week passes on the
 * server's clock and not in real time.
 */
const WEEK_MS = 7 * 24 * 3_600_000;

/**
 * The answer depends on who asks: can_apply is false for somebody who merely holds the position
 * and true for its supervisor. Hence the caller's own client is passed in.
 */
const viewFor = (person: Client) => dataOf(person.get<PositionUpdateView>(POSITION));
const diffFor = (person: Client, id: string) => dataOf(person.get<OfficialDiff>(`${POSITION}/items/${id}/diff`));

/**
 * Builds the world the tests share: a workspace in company mode, linked through world.link(), with
 * mei holding customer-care beside the owner. No supervisor is named here, and the owner can apply
 * updates as things stand; a test that needs a supervisor sets one itself.
 */
async function startLinkedCompany(t: TestContext) {
  const world = await startWithContent(t);
  const { server, owner, publisher } = world;
  const mei = await givePosition(server, await server.addPerson(), "customer-care");
  const { identity } = server.inside;
  identity.updateOrganization(identity.requireWorkspace(owner.workspace_id).org_id ?? "", { mode: "company" });
  world.link();
  // Builds an item whose one file is content.json and ties it to customer-care. The returned item
  // carries the id that the apply and rollback calls use, so tests keep it instead of composing
  // the id by hand.
  const json = (kind: ContentItem["kind"], name: string, content: object, version = "1.0.0") =>
    publisher.item({ kind, name, version, positions: ["customer-care"] }, { "content.json": JSON.stringify(content) });
  return { ...world, mei, json };
}

// The version in use goes 1.0.0, 1.1.0, 1.2.0 and back to 1.1.0. The first step is taken through
// the card and the second through the route, so both ways in are covered.
test("the owner applies two versions and rolls one back, and no file holds their text", async (t) => {
  const { server, owner, mei, publish, care, check, openCards } = await startLinkedCompany(t);
  const model = await addModelSource(t, owner, { answers: [{ text: "好了。" }] });
  // This colleague rewords the section for herself. The run for mei at the end must still get the
  // published wording.
  await rewordStructure(await server.addPerson(), "同事自己的。");
  publish("official", care("1.1.0"));
  await check();
  // Holding the position lets mei see what is pending, but the three ways to change it answer 403.
  assert.partialDeepStrictEqual(await viewFor(mei), { can_apply: false, pending: [{ from_version: "1.0.0" }] });
  for (const action of ["apply", "skip", `items/${CARE}/rollback`]) {
    assert.equal((await mei.post(`${POSITION}/${action}`, {})).status, 403, action);
  }
  // The same item is asked for under another position. The 404 shows that the position in the path
  // limits which items can be applied.
  const elsewhere = await owner.post(`${UPDATES}/positions/owner/apply`, { item_ids: [CARE] });
  assert.equal(elsewhere.status, 404);
  // Called without a decision of its own, decide approves. That 1.1.0 was really applied shows in
  // the next diff, which starts from it.
  await dataOf(decide(owner, openCards("content_digest")[0]?.id ?? ""));
  await server.advance(0);

  publish("official", care("1.2.0"));
  await check();
  assert.equal(openCards("content_digest").length, 1);
  assert.partialDeepStrictEqual(await diffFor(owner, CARE), {
    from_version: "1.1.0",
    to_version: "1.2.0",
    applied: false,
  });
  await dataOf(owner.post(`${POSITION}/apply`, {}));
  // Applies the item again by its id when it is already in use. This has to succeed without adding
  // a step to the history: the single rollback below must land on 1.1.0, not on 1.2.0 once more.
  await dataOf(owner.post(`${POSITION}/apply`, { item_ids: [CARE] }));
  assert.partialDeepStrictEqual((await diffFor(mei, CARE)).parts, [{ after: "第 1.2.0 版的写法。" }]);
  await dataOf(owner.post(`${POSITION}/items/${CARE}/rollback`, {}));

  // 1.2.0 is still published at this point. After the restart the server must remember that it was
  // rolled back, or check would offer it again and open a new card.
  await server.restart();
  await check();
  assert.deepEqual([(await viewFor(owner)).pending, openCards("content_digest")], [[], []]);
  await settled(mei, (await openMatter(mei, "看看来信")).id);
  assert.match(promptOf(await model.received(1)), /第 1\.1\.0 版的写法/);

  // The files are read once the server has stopped. The searched words occur in the text of both
  // 1.1.0 and 1.2.0, so one search covers the version in use and the one rolled back.
  await server.stop();
  const files = readdirSync(server.dataDir, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const clear = files.filter(({ parentPath, name }) => readFileSync(join(parentPath, name)).includes("版的写法"));
  assert.deepEqual(clear, []);
  assert.deepEqual(server.reports, []);
});

// The card is opened while mei supervises the position and decided after the owner has taken her
// place. The right to approve must therefore be judged at the time of the decision, not when the
// card was made.
test("a supervisor who was replaced can't approve the card, alone or in a batch", async (t) => {
  const { server, owner, mei, publish, care, check, openCards, brand } = await startLinkedCompany(t);
  const supervise = (person_id: string) =>
    dataOf(owner.put("/v1/org/positions/customer-care/supervisor", { person_id }));
  await supervise(mei.person_id);
  publish("official", care("1.1.0"));
  await check();
  assert.equal((await viewFor(mei)).can_apply, true);
  await supervise(owner.person_id);

  const id = openCards("content_digest")[0]?.id ?? "";
  // The token comes from mei's own view of the card, so the batch below carries what a proper
  // decision needs and is refused for who she is.
  const { decision_token = "" } = await cardAt(mei, id);
  assert.equal((await decide(mei, id)).status, 403);
  // Goes to the card service directly, past the HTTP route. A batch reports a refusal as an entry
  // in its results and doesn't throw, so the error is looked for in the entry.
  const [result] = await brand().cards.decideBatch([{ id, decision_token }], mei.person_id, { action: "approve" });
  assert.equal(result && "error" in result && result.error?.message, "有更新，等负责人看");
  // Gives work that is due its turn, so that an approval which slipped through would show up as a
  // changed version.
  await server.advance(0);
  assert.equal((await careOf(mei)).version, "1.0.0");

  // Refusing the card is open to her, but it settles nothing about the updates: the next check
  // opens a card for them again.
  await dataOf(decide(mei, id, { action: "reject", reason: "不要" }));
  await server.advance(0);
  await check();
  assert.equal(openCards("content_digest").length, 1, "nor can she set the updates aside by refusing it");
});

// Two edits stand against the update, one of the company and one of mei's own. The owner's choice
// settles the first; the second stays hers and becomes a question to her.
test("a clash holds an update back, a choice settles it, and a rollback brings the edit back", async (t) => {
  const { owner, mei, publish, care, check, openCards, json, brand } = await startLinkedCompany(t);
  // The blank in front and the line break at the end are there on purpose: the text in use further
  // down is expected without them.
  await addModelSource(t, owner, { answers: [{ text: " 两边合起来。\n" }] });
  await rewordStructure(owner, "公司的写法。", "company");
  await rewordStructure(mei, "小美的写法。");
  // Under this policy check applies by itself what clashes with nothing and puts the rest on a
  // card. The knowledge item is therefore applied at once, while the skill waits because of the
  // company's edit.
  await dataOf(owner.put(`${POSITION}/policy`, { policy: "auto_clean" }));
  const facts = json("knowledge", "mail-manners", {
    entries: [{ title: "称呼", statement: "德国客户习惯用姓氏称呼。" }],
  });
  publish("official", care("1.1.0"), facts);
  const tag = (id: string) => [`${owner.workspace_id}:${id}`];
  assert.deepEqual((await check()).official, { status: "ok", applied: tag(facts.id), carded: tag(CARE) });
  // Counts the active knowledge entries: 1 once check has applied the item, and 0 again after its
  // rollback.
  const active = async () => (await brand().use(knowledge)).store.listUnchecked({ status: "active" }).length;
  assert.equal(await active(), 1);

  const [part] = (await diffFor(owner, CARE)).parts;
  assert.partialDeepStrictEqual(part, { clash: true, mine: "公司的写法。" });
  const { text } = await dataOf(
    owner.post<{ text: string }>(`${POSITION}/ai-merge`, { item_id: CARE, part_key: part?.key }),
  );
  // A choice is filed under the item's id and the part's key, joined by "#". The merged text is
  // sent back together with the choice, so what gets applied is the text the owner has seen.
  await dataOf(owner.post(`${POSITION}/apply`, { choices: { [`${CARE}#${part?.key}`]: { choice: "use_ai", text } } }));
  assert.deepEqual([await structureFor(owner), await structureFor(mei)], ["两边合起来。", "小美的写法。"]);
  assert.equal((await diffFor(owner, CARE)).parts[0]?.chosen, "use_ai");
  // The company's choice doesn't overwrite mei's wording. She gets a conflict card of her own, and
  // the rollback below has to withdraw it along with the version.
  assert.partialDeepStrictEqual(openCards("content_conflict"), [
    { routing: { recipients: [{ person: mei.person_id }] } },
  ]);

  for (const id of [CARE, facts.id]) await dataOf(owner.post(`${POSITION}/items/${id}/rollback`, {}));
  assert.deepEqual([await structureFor(owner), openCards("content_conflict"), await active()], ["公司的写法。", [], 0]);
});

// Puts the brand's edits in place first, then publishes content that touches some of the same
// places. The prompt of a run shows which side holds, once after the choice and once after the
// rollback.
test("role texts, personas and house rules reach a run, under the brand's own edits", async (t) => {
  const { server, owner, mei, publish, check, json, brand } = await startLinkedCompany(t);
  const model = await addModelSource(t, owner, { answers: [{ text: "好了。" }, { text: "好了。" }] });
  const shipped = personaTextIn(BUNDLED_ROLES.get("dtc.support")?.persona, "zh");
  const subject = { kind: "role", id: "dtc.support" } as const;
  // Rewords two sections of the shipped persona. The update changes just the tone, so the tone
  // clashes while the limits must stay the brand's throughout.
  const own = withSections(shipped, "zh", { tone: "自家的语气。", limits: "自家的边界。" }) ?? "";
  (await brand().use(positions)).personas.set(subject, { zh: own, en: "" }, owner.person_id);
  const rule = (id: string, zh: string) => ({ id, section: "house", zh, en: zh });
  // The update brings a new text for the row "facts", which is hidden here, and so clashes. It
  // leaves "secrets" alone, so that edit has to last through both the update and the rollback.
  const edits = [
    { op: "hide", item_id: "facts" },
    { op: "edit", item_id: "secrets", value: rule("", "自家的规矩。") },
  ];
  await dataOf(owner.put(`${UPDATES}/rows/rules:house-rules`, { edits }));
  // A prompt that is a number doesn't fit the table, so the edit is refused with 400 when it is
  // saved and can't surface later in a run.
  const badRow = { edits: [{ op: "add", item_id: "x", value: { prompt: 1 } }] };
  assert.equal((await owner.put(`${UPDATES}/rows/role:dtc.support:quick_prompts`, badRow)).status, 400);

  const file = (kind: string, id: string, content: object) => ({ schema: ROLE_CONTENT_SCHEMA, kind, id, content });
  const persona = (base: string, tone: string) => ({ persona: { zh: withSections(base, "zh", { tone }) } });
  const ofPosition = personaTextIn(shippedPosition("customer-care")?.persona, "zh");
  const items = [
    json("role_content", "dtc.support", file("role", "dtc.support", persona(shipped, "官方的语气。"))),
    json("position_content", "customer-care", file("position", "customer-care", persona(ofPosition, "岗位的语气。"))),
    json("rules", "house-rules", {
      table: "house-rules",
      rows: [rule("facts", "新的查证规矩。"), rule("new", "新添的规矩。")],
    }),
  ];
  // Four items are published but three are expected as pending: the one with scopes for
  // common.member must not be offered. The three are the role with its reworded tone (clash), the
  // position without an edit (none) and the rules with the hidden row (clash).
  publish("official", ...items, json("role_content", "common.member", file("role", "common.member", { scopes: [] })));
  await check();
  assert.deepEqual(
    (await viewFor(owner)).pending.map(({ mine }) => mine),
    ["clash", "none", "clash"],
  );
  // Settles the role's tone and nothing else. The clash over the hidden row gets no choice, so the
  // brand's edit holds and that row stays out of the prompt.
  await dataOf(
    owner.post(`${POSITION}/apply`, { choices: { "role_content:dtc.support#persona.tone": { choice: "use_new" } } }),
  );

  const texts = ["官方的语气", "自家的语气", "自家的边界", "岗位的语气", "新添的规矩", "新的查证规矩", "自家的规矩"];
  // Opens a new matter and reads the prompt it led to. Requests to the model are counted from 1,
  // so the number must go up by one with each call. The result keeps the order of texts, not the
  // order within the prompt.
  async function inNextPrompt(number: number): Promise<string[]> {
    await settled(mei, (await openMatter(mei, "看看来信")).id);
    const prompt = promptOf(await model.received(number));
    return texts.filter((text) => prompt.includes(text));
  }
  await server.restart();
  assert.deepEqual(await inNextPrompt(1), ["官方的语气", "自家的边界", "岗位的语气", "新添的规矩", "自家的规矩"]);
  // Edits the limits on top of the persona now in force, which already has the official tone. The
  // rollback must take that tone out and still keep this later edit, so it can't simply put an old
  // copy of the whole persona back.
  const official = personaTextIn(server.inside.roles.roles.get(subject.id)?.persona, "zh");
  const later = withSections(official, "zh", { limits: "后来的边界。" }) ?? "";
  (await brand().use(positions)).personas.set(subject, { zh: later, en: "" }, owner.person_id);
  // Replaces the old limits in the list, so the second look searches for the later wording.
  texts[2] = "后来的边界";
  for (const { id } of items) await dataOf(owner.post(`${POSITION}/items/${id}/rollback`, {}));
  assert.deepEqual(await inNextPrompt(2), ["自家的语气", "后来的边界", "自家的规矩"]);
  assert.deepEqual(server.reports, []);
});

// Applies first and chooses afterwards. A choice can be changed as long as the version is in use,
// and one rollback takes back whatever was chosen about it.
test("a choice about the version in use is carried out, and a rollback undoes only the choices", async (t) => {
  const { server, owner, publish, publisher, care, check, json } = await startLinkedCompany(t);
  const { registry } = await server.inside.shared(skills).open();
  const { workspace_id } = owner;
  const markdown = "---\nname: customer-care\n---\n\n## 回信的结构\n\n公司的写法。\n";
  // Puts the company's wording in as a whole skill at the company tier, directly in the registry
  // and not through rewordStructure.
  registry.putFromMarkdown({ markdown, version: "1.0.0", tier: "company", owner: workspace_id, workspace_id });
  const rows = `${UPDATES}/rows/rules:house-rules`;
  const hide = (item_id: string) => ({ op: "hide", item_id });
  await dataOf(owner.put(rows, { edits: [hide("facts")] }));
  const rules = json("rules", "house-rules", {
    table: "house-rules",
    rows: [{ id: "facts", section: "house", zh: "新规矩。", en: "New." }],
  });
  // This SKILL.md has no front matter, unlike the one above. Applying the updates must succeed
  // although it was published with them.
  const unreadable = publisher.item({ kind: "skill", name: "work-basics", version: "1.1.0" }, { "SKILL.md": "空的" });
  publish("official", care("1.1.0"), rules, unreadable);
  await check();
  // No choices are sent, so the clashes are still open when the calls below decide on the version
  // already in use.
  await dataOf(owner.post(`${POSITION}/apply`, {}));

  const section = `${CARE}#${(await diffFor(owner, CARE)).parts[0]?.key}`;
  const choose = (choices: object) => dataOf(owner.post(`${POSITION}/apply`, { choices }));
  await choose({ [section]: { choice: "use_ai", text: "合起来。" } });
  assert.equal(await structureFor(owner), "合起来。");
  // Overrides the earlier "use_ai" for the same section and at the same time takes the new row in
  // place of the company's hiding of it.
  await choose({ [section]: { choice: "use_new" }, [`${rules.id}#row.facts`]: { choice: "use_new" } });
  assert.equal(await structureFor(owner), "第 1.1.0 版的写法。");

  // A key that names no part of the item is answered with 404 and not passed over in silence.
  const unknown = { choices: { [`${CARE}#section.none`]: { choice: "use_new" } } };
  assert.equal((await owner.post(`${POSITION}/apply`, unknown)).status, 404);

  // Replaces the whole list of edits, so just the hiding of "secrets" is left. The rollback then
  // adds the hiding of "facts" behind it, which shows that it undoes the choice and doesn't
  // restore an older list.
  await dataOf(owner.put(rows, { edits: [hide("secrets")] }));
  for (const id of [CARE, rules.id]) await dataOf(owner.post(`${POSITION}/items/${id}/rollback`, {}));
  assert.equal(await structureFor(owner), "公司的写法。");
  assert.partialDeepStrictEqual(await dataOf(owner.get(rows)), { edits: [hide("secrets"), hide("facts")] });
});

// With auto_clean each check applies the version just published, so the two rollbacks lead from
// 1.2.0 to 1.1.0 and on to 1.0.0. Both versions must stay refused, or the next check would apply
// one of them again.
test("a version that was rolled back stays away after a second rollback, and on another server", async (t) => {
  const { server, owner, publish, care, check } = await startLinkedCompany(t);
  await dataOf(owner.put(`${POSITION}/policy`, { policy: "auto_clean" }));
  for (const version of ["1.1.0", "1.2.0"]) {
    publish("official", care(version));
    await check();
  }
  for (const _ of [1, 2]) await dataOf(owner.post(`${POSITION}/items/${CARE}/rollback`, {}));
  assert.deepEqual((await check()).official, { status: "ok", carded: [], applied: [] });

  // All that a brand leaves behind when it moves.
  await server.stop();
  // Takes away the store's own directory, as on a server that never had it. The empty answer below
  // holds only if the refusals are also kept somewhere else.
  rmSync(join(server.dataDir, "official-content"), { recursive: true });
  await server.restart();
  assert.deepEqual((await check()).official, { status: "ok", carded: [], applied: [] });
});

test("a crash just after the version has changed loses neither a question nor an edit", async (t) => {
  const { server, owner, mei, publish, care, check, openCards } = await startLinkedCompany(t);
  await rewordStructure(owner, "公司的写法。", "company");
  await rewordStructure(mei, "小美的写法。");
  publish("official", care("1.1.0"));
  await check();
  const choices = { [`${CARE}#${(await diffFor(owner, CARE)).parts[0]?.key}`]: { choice: "use_new" } };

  /** Nothing that follows the write of the store's record reaches the disk. */
  async function crashAfter(step: "apply" | "rollback", path: string, body: object): Promise<void> {
    const disk = join(scratchDirectory(t), "disk");
    const original = ContentStore.prototype[step];
    // Runs the real method and copies the data directory the moment it returns. The copy thus has
    // the store's new record and nothing that the request writes afterwards. A function with its
    // own "this" is needed to hand the store instance on.
    const probe = t.mock.method(ContentStore.prototype, step, function (this: ContentStore, ...args: unknown[]) {
      const result: unknown = Reflect.apply(original, this, args);
      cpSync(server.dataDir, disk, { recursive: true });
      return result;
    });
    // The request itself runs to its end. The crash comes about by putting the earlier copy in
    // place of the data, with the server stopped so that it can't write in between.
    await dataOf(owner.post(`${POSITION}/${path}`, body));
    probe.mock.restore();
    await server.stop();
    rmSync(server.dataDir, { recursive: true });
    cpSync(disk, server.dataDir, { recursive: true });
    await server.restart();
  }

  await crashAfter("apply", "apply", { choices });
  // The version changed but the choice was lost, so check has to ask again. The same choices can
  // then be sent a second time and take effect.
  await check();
  assert.equal(openCards("content_conflict").length, 1);
  assert.equal((await diffFor(owner, CARE)).parts[0]?.chosen, undefined);
  await dataOf(owner.post(`${POSITION}/apply`, { choices }));
  assert.equal(await structureFor(owner), "第 1.1.0 版的写法。");

  // Here the crash cuts off what follows the rollback in the store. After the restart the
  // company's wording must nevertheless be back, next to version 1.0.0.
  await crashAfter("rollback", `items/${CARE}/rollback`, {});
  assert.deepEqual([(await careOf(owner)).version, await structureFor(owner)], ["1.0.0", "公司的写法。"]);
});

// Skips once over the route and once through the card's own option. The first skip is ended by an
// urgent version, the second by the passing of a week.
test("skipped updates come back next week, or with an urgent one", async (t) => {
  const { server, owner, publish, care, check, openCards } = await startLinkedCompany(t);
  async function cardsAfterCheck(): Promise<number> {
    await check();
    return openCards("content_digest").length;
  }
  publish("official", care("1.1.0"));
  assert.equal(await cardsAfterCheck(), 1);
  await dataOf(owner.post(`${POSITION}/skip`, {}));
  assert.equal(await cardsAfterCheck(), 0);
  publish("official", { ...care("1.2.0"), urgent: true, positions: ["customer-care"] });
  assert.equal(await cardsAfterCheck(), 1);
  // The count is 1 and not 2, because 1.2.0 takes the place of the skipped 1.1.0 as the update on
  // offer.
  assert.partialDeepStrictEqual((await viewFor(owner)).summary, { count: 1, urgent: true });
  await dataOf(decide(owner, openCards("content_digest")[0]?.id ?? "", { selected_option_id: "skip" }));
  await server.advance(0);
  assert.equal(await cardsAfterCheck(), 0);
  // No check is called after this: the card has to come back by the passing of time alone.
  await server.advance(WEEK_MS);
  assert.equal(openCards("content_digest").length, 1);
});

// One item arrives over two ways, 1.1.0 for the position and 1.3.0 from the feed, each with its
// own apply and rollback path. The higher version is in use; taking the feed's back uncovers
// 1.1.0, which was applied all along.
test("the higher of feed and cloud holds, and files that a lost key sealed are downloaded again", async (t) => {
  const { server, owner, cloud, publish, care, check } = await startLinkedCompany(t);
  const versionInUse = async () => (await careOf(owner)).version;
  publish("official", care("1.1.0"));
  publish("feed", care("1.3.0"));
  await check();
  await dataOf(owner.post(`${POSITION}/apply`, {}));
  await dataOf(owner.post(`${UPDATES}/items/${CARE}/apply`, {}));
  await server.restart();
  assert.equal(await versionInUse(), "1.3.0");
  await dataOf(owner.post(`${UPDATES}/items/${CARE}/rollback`, {}));
  assert.equal(await versionInUse(), "1.1.0");

  server.inside.secrets.remove("content:at-rest");
  // With the key gone the stored files can't be read, and with the outage they can't be fetched
  // either. The server must still start, fall back to 1.0.0 and mark the applied item as broken.
  cloud.frame.outage = /official-content/;
  await server.restart();
  assert.deepEqual([await versionInUse(), (await viewFor(owner)).applied[0]?.broken], ["1.0.0", true]);
  cloud.frame.outage = undefined;
  await server.restart();
  // Gives the download its turn. Nobody applies 1.1.0 again; that it was applied is still on
  // record, and just its files were missing.
  await server.advance(0);
  assert.equal(await versionInUse(), "1.1.0");
});
