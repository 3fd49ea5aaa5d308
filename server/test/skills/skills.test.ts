/*
 * Checks how a skill's text is put together from the packaged version and the layers that a
 * company, role, position or person lays over it, and who may write which layer. Layers are saved
 * over HTTP, nearly always on the same skill, and read back as finished markdown or as the prompt
 * the model received. Later tests follow a layer through the events that move it: changed duties,
 * a leaver, an edited memory entry, and a card that is approved and undone.
 */
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { SqliteMemoryStore } from "@plenvaro/knowledge";
import { loadBundledRoles } from "@plenvaro/roles";
import { DEFAULT_SKILL_NAME, listBundledSkills, type ResolvedSkill, type SkillOverlay } from "@plenvaro/skills";
import { KNOWLEDGE_FILE } from "../../src/knowledge/feature.ts";
import { MEMORY_LAYERS_SHARE } from "../../src/memory/brand-shares.ts";
import { type Client, dataOf, givePosition, startTestServer } from "../../src/testing/index.ts";
import { changeFor, decide, ended, stage, WINDOW_MS } from "../cards/card-kit.ts";
import { brandOf, calling, openMatter, promptOf, settled, startWithModel } from "../runs/run-kit.ts";

const CARE = "/v1/skills/customer-care";
const SUPPORT = { tier: "role", scope_id: "dtc.support" };

/**
 * The section id is fixed, so that the expected results and the id of the mirrored memory entry
 * can name it.
 */
const rule = (body: string) => ({ op: "append", section_id: "own", heading: "我们的规矩", body });
const careOf = (person: Client) => dataOf(person.get<ResolvedSkill>(CARE));
const textOf = async (person: Client) => (await careOf(person)).markdown;
/**
 * Without a tier the layer is the person's own. `more` is spread last and can replace any part,
 * the ops included.
 */
const save = (person: Client, body: string, more: object = {}) =>
  person.put<SkillOverlay>(`${CARE}/overlay`, { ops: [rule(body)], base_version: "1.0.0", version: 0, ...more });

test("every packaged role loads the basic skill, and names only skills that ship", () => {
  const roles = loadBundledRoles();
  const named = new Set(roles.flatMap((role) => role.skills.map(({ name }) => name)));
  // This works in both directions: a role that names an unknown skill fails, and so does a shipped
  // skill that no role names.
  assert.deepEqual([...named].sort(), listBundledSkills());
  for (const { id, skills } of roles) {
    assert.ok(
      skills.some(({ name, load }) => name === DEFAULT_SKILL_NAME && load === "always"),
      id,
    );
  }
});

test("a run reads its skills as its person has them, also after a restart", async (t) => {
  const done = { text: "好了。" };
  // Requests 1 and 2 are the first person's run, before and after the skill is read; request 3 is
  // the colleague's.
  const { server, owner, model } = await startWithModel(t, [
    calling("read_skill", { name: "returns-and-refunds" }),
    done,
    done,
  ]);
  const mei = await givePosition(server, await server.addPerson(), "customer-care");
  const lin = await givePosition(server, await server.addPerson(), "customer-care");
  // A replace needs the section's id, which is looked up by the heading people see.
  const structure = (await careOf(mei)).sections.find(({ heading }) => heading === "回信的结构");
  await dataOf(save(mei, "", { ops: [{ op: "replace", section_id: structure?.id, body: "三句话写完。" }] }));
  await dataOf(save(owner, "落款写客服组。", { tier: "position", scope_id: "customer-care" }));
  await server.restart();

  await settled(mei, (await openMatter(mei, "看看退货")).id);
  const [first, second] = [promptOf(await model.received(1)), promptOf(await model.received(2))];
  // The first two parts come from the personal and the position layer. The other skill appears as
  // one line only; its sections reach the model with the second request, after read_skill.
  for (const part of [
    "## 回信的结构\n\n三句话写完。",
    "落款写客服组。",
    "- returns-and-refunds：客户要退货",
    "- customer-care (personal/always)",
  ]) {
    assert.ok(first.includes(part), part);
  }
  assert.deepEqual(
    [first, second].map((prompt) => prompt.includes("## 分清原因")),
    [false, true],
  );

  await settled(lin, (await openMatter(lin, "看看退货")).id);
  const colleagues = promptOf(await model.received(3));
  // Both hold the same position, so the colleague gets its layer but not the personal one.
  assert.deepEqual(
    ["三句话写完。", "落款写客服组。"].map((part) => colleagues.includes(part)),
    [false, true],
  );
  assert.deepEqual(server.reports, []);
});

test("a layer is changed only by its own people, and a second brand finds none of it", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const [mei, outsider] = [await server.addPerson({ role_id: "dtc.support" }), await server.addPerson()];
  await dataOf(save(mei, "只在这个品牌。", SUPPORT));
  // The 403 rows aim at a layer that is not the person's to write; even the owner may not touch
  // another's personal one. The 404 row names an unknown role. The 400 rows lack a scope, name the
  // package itself, or send a replace without a body.
  for (const [status, person, layer] of [
    [403, outsider, SUPPORT],
    [403, outsider, { tier: "position", scope_id: "customer-care" }],
    [403, mei, { tier: "company" }],
    [403, owner, { scope_id: mei.person_id }],
    [404, owner, { tier: "role", scope_id: "no.role" }],
    [400, owner, { tier: "role" }],
    [400, owner, { tier: "package" }],
    [400, owner, { ops: [{ op: "replace", section_id: "own" }] }],
  ] as const) {
    assert.equal((await save(person, "不该存下。", layer)).status, status, JSON.stringify(layer));
  }
  // Plain objects inherit a property called constructor, so a lookup by bare key would find
  // something here.
  assert.equal((await owner.get("/v1/skills/constructor")).status, 404);

  const { workspace_id } = await server.addBrand();
  // The same person with the same role, so that the brand is the only difference between the two
  // layers.
  const other = await server.addPerson({ workspace_id, role_id: "dtc.support", person_id: mei.person_id });
  assert.deepEqual((await dataOf(other.get<SkillOverlay>(`${CARE}/overlay?tier=role&scope_id=dtc.support`))).ops, []);
  assert.doesNotMatch(await textOf(other), /只在这个品牌/);
  await dataOf(save(other, "另一个品牌的。", SUPPORT));
  // The text has to end with the first brand's rule, which leaves no room for the other's after
  // it.
  assert.match(await textOf(mei), /只在这个品牌。\n$/);

  const file: unknown = JSON.parse(readFileSync(join(server.dataDir, "memory-layers.json"), "utf8"));
  const share = MEMORY_LAYERS_SHARE.take(file, workspace_id);
  const saysOf = (json: unknown) => JSON.stringify(json).match(/只在这个品牌|另一个品牌的/g);
  assert.deepEqual(saysOf(share), ["另一个品牌的"]);
  // Putting one brand's share back must leave the other brand's layer in the file as it was.
  assert.deepEqual(saysOf(MEMORY_LAYERS_SHARE.put(file, share, workspace_id)), ["只在这个品牌", "另一个品牌的"]);
});

test("a position's layer and memory stay with it when its duties are changed", async (t) => {
  const server = await startTestServer(t);
  const mei = await givePosition(server, await server.addPerson(), "customer-care");
  const layer = { tier: "position", scope_id: "customer-care" };
  await dataOf(save(mei, "落款写客服组。", layer));
  await dataOf(mei.post("/v1/memory", { ...layer, body: "周末不发货" }));
  const roles = [{ role_id: "dtc.support" }];
  // New duties give the position an id of its own. Layer and memory are stored under the
  // position's id, so they have to be copied to the new one, or the text below would lose its
  // rule.
  const fork = await dataOf(server.owner.patch<{ id: string }>("/v1/org/positions/customer-care", { roles }));

  assert.match(await textOf(mei), /落款写客服组/);
  const [copied] = brandOf(server).events.read({ types: ["memory.copied"] });
  assert.deepEqual(copied?.payload, { tier: "position", scope_id: fork.id, from: "customer-care", copied: 1 });
});

test("a second person's new overlay is held up until they say why theirs differs", async (t) => {
  const server = await startTestServer(t);
  const mei = await server.addPerson();
  await dataOf(save(server.owner, "我的。"));
  // The owner already has an overlay on this skill, and that alone holds up the second one.
  assert.equal((await save(mei, "她的。")).status, 409);
  assert.equal(
    (await dataOf(save(mei, "她的。", { duplicate_ack: { reason: "我回的是德语客户，规矩不一样" } }))).version,
    1,
  );
  // The reason is needed only for the first save. The version sent is not taken over either: the
  // count goes from 1 to 2.
  assert.equal((await dataOf(save(mei, "改过的。", { version: 7 }))).version, 2);
  assert.match(JSON.stringify(await dataOf(mei.get("/v1/secretary/profile"))), /回客户/);
});

test("a leaver's layer is archived for the successor to adopt, or erased", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const [mei, kim, lin, outsider] = [
    await server.addPerson(),
    await server.addPerson(),
    await server.addPerson(),
    await server.addPerson(),
  ];
  for (const [leaver, personal_layer] of [
    [mei, "archive"],
    [kim, "erase"],
  ] as const) {
    // The text names the fate of each layer, so that a search for it tells the two apart.
    await dataOf(save(leaver, `Rule to ${personal_layer}`));
    await dataOf(
      owner.post(`/v1/org/members/${leaver.person_id}/offboard`, { personal_layer, handover_to: lin.person_id }),
    );
  }
  await server.restart();
  // Looks at the file on disk, because an erased layer must be gone there and not merely hidden
  // from answers.
  assert.doesNotMatch(readFileSync(join(server.dataDir, "memory-layers.json"), "utf8"), /Rule to erase/);
  assert.partialDeepStrictEqual(await dataOf(owner.get("/v1/org/archived-skills")), [
    { skill: "customer-care", owner: mei.person_id, sections: 1 },
  ]);

  const adopt = async (person: Client) => (await person.post(`${CARE}/adopt`, { owner: mei.person_id })).status;
  // The awaits run from left to right: the outsider is refused before the successor adopts, and
  // adopting a second time is accepted as well.
  assert.deepEqual([await adopt(outsider), await adopt(lin), await adopt(lin)], [403, 200, 200]);
  // The adopted rule now stands in the outsider's text too, and only once although it was adopted
  // twice.
  assert.equal((await textOf(outsider)).match(/Rule to archive/g)?.length, 1);
});

test("a section follows the memory entry that mirrors it", async (t) => {
  const server = await startTestServer(t);
  const { owner, inside } = server;
  const { workspace_id } = owner;
  await dataOf(save(owner, "旧的说法。", { tier: "company" }));
  // Tier, workspace, skill and section together make up the id of the entry.
  const id = `p:company:${workspace_id}:customer-care:own`;
  // The entry is put straight into the store the server uses, with the same body as the section it
  // mirrors. From then on the test touches only the memory, and the section has to follow.
  const { table } = new SqliteMemoryStore(inside.openStore(KNOWLEDGE_FILE), { clock: inside.clock, workspace_id });
  table.put({
    id,
    workspace_id,
    tier: "company",
    scope_id: workspace_id,
    body: "旧的说法。",
    source: "review",
    skill: "customer-care",
    section_id: "own",
  });

  await dataOf(owner.patch(`/v1/memory/${id}`, { body: "新的说法。" }));
  assert.match(await textOf(owner), /## 我们的规矩\n\n新的说法。\n$/);
  await dataOf(owner.delete(`/v1/memory/${id}`));
  assert.doesNotMatch(await textOf(owner), /我们的规矩/);
});

test("a change approved on a card is undone to what stood before it, never over a later edit", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  // Takes one change from card to result: `before` is what its author saw, the owner approves, and
  // the clock is moved past the window before the final state is read. The undo is returned as a
  // function, so that a test can choose the order.
  async function approved(before: string | undefined, after: string) {
    const sides = {
      target: { type: "skill", id: "customer-care" },
      before: before ? { ops: [rule(before)] } : {},
      after: { tier: "company", owner: owner.workspace_id, ops: [rule(after)], base_version: "1.0.0" },
    };
    const { card, change } = await stage(server, changeFor([owner], "skill_overlay", sides));
    await dataOf(decide(owner, card));
    await server.advance(WINDOW_MS + 1_000);
    return {
      state: (await ended(owner, card)).state,
      undo: () => owner.post<SkillOverlay>(`/v1/skills/changes/${change}/undo`),
    };
  }
  // The second change starts from the result of the first, so the two must be approved one after
  // the other.
  const [older, newer] = [await approved(undefined, "第一版。"), await approved("第一版。", "第二版。")];
  // This one claims that nothing stood there before, while the second version does, so it must not
  // be applied over it.
  assert.equal((await approved(undefined, "过时的。")).state, "apply_failed");
  // The older change cannot be undone while the newer one lies on top. After the newer is undone
  // the first version is back, and only then does the older undo lead to an empty layer.
  assert.equal((await older.undo()).status, 409);
  assert.deepEqual((await dataOf(newer.undo())).ops, [rule("第一版。")]);
  assert.deepEqual((await dataOf(older.undo())).ops, []);
});
