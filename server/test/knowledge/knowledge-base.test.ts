import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { test } from "node:test";
import type { FactCard, KnowledgeGap, KnowledgeHit } from "@plenvaro/knowledge";
import { addModelSource, dataOf, type Person, startTestServer } from "@plenvaro/server/testing";
import type { Matter } from "@plenvaro/work";
import { knowledge } from "../../src/knowledge/feature.ts";
import { memory } from "../../src/memory/feature.ts";

const CARDS = "/v1/knowledge/cards";
const GAPS = "/v1/knowledge/gaps";

const propose = (person: Person, statement: string, others: object = {}) =>
  dataOf(person.post<FactCard>(CARDS, { subject: { type: "faq", key: statement }, statement, ...others }));
const activated = async (person: Person, statement: string, others?: object) =>
  dataOf(person.post<FactCard>(`${CARDS}/${(await propose(person, statement, others)).id}/activate`));
const found = async (person: Person, query: string) =>
  (await dataOf(person.get<{ hits: KnowledgeHit[] }>(`/v1/knowledge/search?q=${query}`))).hits.map(
    (hit) => hit.statement_redacted,
  );
const statuses = async (...requests: Promise<{ status: number }>[]) =>
  (await Promise.all(requests)).map(({ status }) => status);

test("a member proposes, the owner puts in force, and a run finds only what its position may read", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const model = await addModelSource(t, owner);
  const member = await server.addPerson();
  const { id } = await propose(member, "保修期是两年");
  const secret = await activated(owner, "保修成本是八元", { sensitivity: "confidential" });
  assert.deepEqual(
    await statuses(member.post(`${CARDS}/${id}/activate`), member.get(`${CARDS}/${secret.id}`)),
    [403, 404],
  );
  assert.deepEqual(await found(member, "保修"), []);
  await dataOf(owner.post(`${CARDS}/${id}/activate`));
  await dataOf(owner.patch(`${CARDS}/${id}`, { statement: "保修期是三年" }));
  await server.restart();

  let shown: string[] = [];
  model.answers.push({ toolCalls: [{ name: "search_policies", arguments: { query: "保修" } }] }, ({ body }) => {
    shown = (body.messages as unknown[]).map((message) => JSON.stringify(message));
    return { text: "三年。" };
  });
  const { matter } = await dataOf(member.post<{ matter: Matter }>("/v1/matters", { brief: "保修多久？" }));
  await server.waitForEvent("run.completed", { subject: matter.id });
  // The prompt holds the library too, so only the last message shows what the tool found.
  assert.match(shown.at(-1) ?? "", /保修期是三年/);
  assert.doesNotMatch(shown.join(), /八元/);

  await dataOf(owner.post(`${CARDS}/${id}/disable`));
  assert.deepEqual(await found(member, "保修"), []);
  const first = await dataOf(owner.get<{ items: FactCard[]; next_cursor: string }>(`${CARDS}?limit=1`));
  const second = await dataOf(owner.get<{ items: FactCard[] }>(`${CARDS}?limit=1&cursor=${first.next_cursor}`));
  assert.deepEqual(new Set([...first.items, ...second.items].map((card) => card.id)), new Set([id, secret.id]));
  assert.deepEqual(server.reports, []);
});

test("a second brand finds none of the first's cards, gaps, sources or memory, by search or by id", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const card = await activated(owner, "保修期是两年");
  const gap = await dataOf(owner.post<KnowledgeGap>(GAPS, { question: "能开发票吗？" }));
  const entry = await dataOf(owner.post<{ id: string }>("/v1/memory", { tier: "company", body: "落款用 Mia" }));
  const brand = server.inside.brands.forWorkspace(owner.workspace_id);
  const { uri: ref } = await brand.blobs.put("knowledge/faq.csv", Buffer.from("问题,答案"));
  const source = (await brand.use(knowledge)).intake.addSource({
    kind: "upload",
    ref,
    parser: "anydoc",
    acl_inherit: false,
  });
  const sourcePath = `/v1/knowledge/sources/${source.id}`;

  const stranger = await server.addBrand();
  for (const path of [CARDS, GAPS, "/v1/knowledge/sources"])
    assert.deepEqual(await dataOf(stranger.get(path)), { items: [] });
  for (const path of [
    "/v1/knowledge/search?q=保修&mode=context",
    "/v1/knowledge/search?q=保修",
    "/v1/memory/search?tier=company&q=落款",
  ]) {
    assert.deepEqual(await dataOf(stranger.get(path)), { hits: [] });
  }
  const byId = await statuses(
    ...[`${CARDS}/${card.id}`, `${GAPS}/${gap.id}`, `/v1/memory/${entry.id}`].map((path) => stranger.get(path)),
    ...["activate", "retire", "disable", "enable", "restore-layer"].map((step) =>
      stranger.post(`${CARDS}/${card.id}/${step}`),
    ),
    ...["answer", "dismiss"].map((step) => stranger.post(`${GAPS}/${gap.id}/${step}`, { answer: "能" })),
    stranger.patch(`${CARDS}/${card.id}`, { statement: "x" }),
    stranger.delete(sourcePath),
  );
  assert.deepEqual(new Set(byId), new Set([404]));

  const member = await server.addPerson();
  assert.deepEqual(await statuses(member.post(`${GAPS}/${gap.id}/dismiss`), member.delete(sourcePath)), [403, 403]);
  assert.partialDeepStrictEqual(await dataOf(member.post(`${GAPS}/${gap.id}/answer`, { answer: "能" })), {
    gap: { status: "answered" },
  });
  assert.deepEqual(await dataOf(owner.delete(sourcePath)), { deleted: true });
  assert.equal(await brand.blobs.head("knowledge/faq.csv"), undefined);
});

test("a leaver's personal memory is erased, and leaves no words in the memory book", async (t) => {
  const server = await startTestServer(t);
  const mei = await server.addPerson();
  await dataOf(mei.post("/v1/memory", { tier: "personal", body: "我周五不开会" }));
  const { summary } = await dataOf(
    server.owner.post<{ summary: string }>(`/v1/org/members/${mei.person_id}/offboard`, {}),
  );
  assert.match(summary, /1 条已擦除/);
  const { personal } = await server.inside.brands.forWorkspace(mei.workspace_id).use(memory);
  assert.deepEqual(personal.list(mei.person_id), []);
  assert.doesNotMatch(readFileSync(server.inside.pathOf("memory-layers.json"), "utf8"), /周五/);
});
