import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import type { ImportView } from "@plenvaro/api";
import { DAY_MS } from "@plenvaro/contracts/durations";
import type { FactCard } from "@plenvaro/knowledge";
import {
  addModelSource,
  dataOf,
  type InProcessServer,
  type Person,
  startTestServer,
  until,
} from "@plenvaro/server/testing";
import type { Matter } from "@plenvaro/work";
import { knowledgeImports } from "../../src/knowledge/imports/feature.ts";
import { approve, finished, IMPORTS, openCards, sendFile, statements } from "./import-kit.ts";

const PAGE = "https://shop.example/lamp";

/** A site of one page, and a model that takes each line "product|topic|statement" for a fact. */
async function setUp(t: TestContext, ...lines: string[]) {
  const server = await startTestServer(t);
  const site = { lines };
  const connect = () =>
    Object.assign(server.inside.shared(knowledgeImports), {
      fetch: async (url: string) =>
        new Response(`<title>台灯</title><p>${site.lines.join("<p>")}`, {
          status: url === PAGE ? 200 : 404,
          headers: { "content-type": "text/html" },
        }),
      knowledgeStageModel: () => ({
        estimate: () => undefined,
        budget: () => undefined,
        async complete(prompt: string) {
          const found = [...prompt.matchAll(/^(.+)\|(.+)\|(.+)$/gm)];
          return JSON.stringify({
            facts: found.map(([, product, topic, statement]) => ({ product, topic, statement })),
          });
        },
      }),
    });
  const slots = connect();
  const start = (request: object) => dataOf(server.owner.post<ImportView>(IMPORTS, request));
  const learn = async (request: object = { urls: [PAGE] }) => finished(server, (await start(request)).id);
  return { server, owner: server.owner, site, slots, connect, start, learn };
}

/** Gives a way to have an agent answer a brief by calling one tool. It returns once no import runs. */
async function agentOf(t: TestContext, server: InProcessServer) {
  const { owner } = server;
  const model = await addModelSource(t, owner);
  return async function ask(
    person: Person,
    brief: string,
    name: string,
    input: Record<string, string | string[]> = {},
  ) {
    model.answers.push({ toolCalls: [{ name, arguments: input }] }, { text: "好。" });
    const { matter } = await dataOf(person.post<{ matter: Matter }>("/v1/matters", { brief }));
    await server.waitForEvent("run.completed", { subject: matter.id });
    const states = async () =>
      (await dataOf(owner.get<{ items: ImportView[] }>(IMPORTS))).items.map(({ state }) => state);
    await until(async () => !(await states()).includes("running"));
  };
}

test("a page's facts are in force, a contradiction waits for a choice, and what can't be read is told", async (t) => {
  const { server, owner, slots, learn } = await setUp(
    t,
    "L1|材质|L1 是铝做的",
    "L1|重量|L1 重 1.5 kg",
    "L1|重量|L1 重 15 kg",
  );
  await sendFile(owner, "uploads", "手册.pdf", "%PDF-1.4");
  slots.readDocument = async (_brand, url) => (url.endsWith("-3") ? assert.fail("a reader that throws") : undefined);
  assert.equal((await owner.post(IMPORTS, { urls: ["https://me:secret@shop.example/"] })).status, 400);
  const job = await learn({ urls: [PAGE, `${PAGE}-2`, `${PAGE}-3`], attachments: ["手册.pdf"] });
  assert.equal(job.summary, "《台灯》已入库 1 条；1 处说法对不上，等你在卡上定（这几条先不生效）；3 处读不了。");
  assert.equal((await learn()).learned, 0);
  assert.deepEqual(await statements(owner), ["L1 是铝做的"]);

  const right = openCards(server, "knowledge_conflict")[0]?.options?.find(({ label }) => label.includes("1.5 kg"));
  await approve(server, "knowledge_conflict", { selected_option_id: right?.id });
  assert.deepEqual(await statements(owner, "proposed,active"), ["L1 是铝做的", "L1 重 1.5 kg"]);
});

test("a changed page raises one card however often it is checked, and is then learned anew", async (t) => {
  const { server, owner, site, learn } = await setUp(t, "L1|保修|L1 保修 12 个月", "L1|材质|L1 是铝做的");
  await learn();
  site.lines[0] = "L1|保修|L1 保修 24 个月";
  await server.advance(DAY_MS);
  await server.advance(DAY_MS);
  assert.deepEqual(
    openCards(server, "knowledge_recheck").map(({ title }) => title),
    ["资料更新了：《台灯》，要不要按新的重学？"],
  );
  await approve(server, "knowledge_recheck", { selected_option_id: "changed" });
  await until(async () => (await statements(owner)).length === 2);
  assert.deepEqual(await statements(owner, "proposed,active"), ["L1 保修 24 个月", "L1 是铝做的"]);
  assert.deepEqual(await dataOf(owner.get("/v1/knowledge/rechecks")), { items: [] });
});

test("a recheck's card is withdrawn once its questions are answered, by hand or by a new import", async (t) => {
  const { server, owner, site, learn } = await setUp(t, "L1|保修|L1 保修 12 个月");
  await learn();
  async function change(months: number) {
    site.lines[0] = `L1|保修|L1 保修 ${months} 个月`;
    await server.advance(DAY_MS);
    assert.equal(openCards(server, "knowledge_recheck").length, 1);
  }
  await change(24);
  const { items } = await dataOf(owner.get<{ items: { id: string }[] }>("/v1/knowledge/rechecks"));
  const resolve = `/v1/knowledge/rechecks/${items[0]?.id}/resolve`;
  const verdict = { resolution: "changed", statement: "L1 保修 24 个月" };
  assert.equal((await (await server.addBrand()).post(resolve, verdict)).status, 404);
  await dataOf(owner.post(resolve, verdict));
  assert.deepEqual(openCards(server, "knowledge_recheck"), []);

  await change(36);
  await learn();
  await server.advance(DAY_MS);
  assert.deepEqual(openCards(server, "knowledge_recheck"), []);
});

test("each of a member's documents waits on a card of its own, and no agent puts one in force unasked", async (t) => {
  const { server, owner } = await setUp(t);
  const { identity } = server.inside;
  identity.updateOrganization(identity.requireWorkspace(owner.workspace_id).org_id ?? "", { mode: "company" });
  const member = await server.addPerson();
  for (const [name, line] of Object.entries({ "a.txt": "L1|材质|L1 是铝做的", "b.txt": "L2|颜色|L2 是白色的" })) {
    await sendFile(member, "uploads", name, line);
    await finished(server, (await dataOf(member.post<ImportView>(IMPORTS, { attachments: [name] }))).id);
  }
  assert.equal(openCards(server, "knowledge_batch").length, 2);

  const ask = await agentOf(t, server);
  await ask(owner, "回一下这封信", "import_knowledge_source", { attachments: ["a.txt"] });
  assert.deepEqual(await statements(owner), []);
  await ask(owner, "学一下 a.txt", "import_knowledge_source", { attachments: ["a.txt"] });
  assert.deepEqual(await statements(owner), ["L1 是铝做的"]);
});

test("the cheapest model reads, a reply that was cut off is asked for in halves, and no budget is overrun", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  await addModelSource(t, owner, { id: "dear", source: { price_in: 90, price_out: 90 } });
  const cheap = await addModelSource(t, owner, { id: "cheap", source: { model: "small", price_in: 9, price_out: 9 } });
  const learn = async (name: string) => {
    await sendFile(owner, "uploads", name, `${name} 的说明。\n`.repeat(200));
    return finished(server, (await dataOf(owner.post<ImportView>(IMPORTS, { attachments: [name] }))).id);
  };
  const reply = (product: string) => JSON.stringify({ facts: [{ product, statement: `${product} 是铝做的` }] });
  cheap.answers.push({ text: reply("L0").slice(0, -9) }, { text: reply("L1") }, { text: reply("L2") });
  await learn("a.txt");
  assert.deepEqual(await statements(owner), ["L1 是铝做的", "L2 是铝做的"]);

  await dataOf(owner.put("/v1/models/defaults", { budget: { per_day: 0.001, per_month: null } }));
  assert.match((await learn("b.txt")).summary ?? "", /预算不够/);
});

test("a job that the server's end cut off has failed, and its batch can be retried", async (t) => {
  const { server, slots, connect, start } = await setUp(t, "L1|材质|L1 是铝做的");
  const hanging = (_url: string, { signal }: { signal: AbortSignal }) =>
    new Promise((_, reject) => signal.addEventListener("abort", () => reject(new Error("aborted"))));
  Object.assign(slots, { fetch: hanging });
  const { id } = await start({ urls: [PAGE] });
  await server.restart();
  connect();
  assert.equal((await dataOf(server.owner.get<ImportView>(`${IMPORTS}/${id}`))).state, "failed");
  const retry = await dataOf(server.owner.post<ImportView>(`${IMPORTS}/${id}/retry`));
  assert.equal((await finished(server, retry.id)).learned, 1);
  assert.equal((await server.owner.post(`${IMPORTS}/${retry.id}/retry`)).status, 409);
});

test("an agent's import is in force only for the person's own link; it tidies, and asks before it switches off", async (t) => {
  const lines = ["Acme Luna|重量|重 2 kg", "Luna|重量|重量约 2 kg", "Acme Sol|材质|灯罩是铝做的"];
  const { server, owner } = await setUp(t, ...lines);
  const ask = await agentOf(t, server);
  await ask(owner, "看看我们的网站", "import_knowledge_source", { urls: [PAGE] });
  assert.deepEqual([await statements(owner), (await statements(owner, "proposed")).length], [[], 3]);
  await ask(owner, `学一下 ${PAGE}。`, "import_knowledge_source", { urls: ["https://shop.example/la…"] });
  assert.equal((await statements(owner)).length, 3);

  await ask(owner, "整理一下知识库", "tidy_knowledge");
  const cards = async () =>
    (await dataOf(owner.get<{ items: FactCard[] }>("/v1/knowledge/cards?status=active&enabled=true"))).items;
  assert.deepEqual((await cards()).map(({ subject }) => subject.id ?? "").sort(), ["Luna", "Sol"]);

  const ids = (await cards()).map(({ id }) => id);
  const duty = await server.addPerson({ role_id: "dtc.support" });
  await ask(duty, "这两条先停用", "propose_knowledge_toggle", { action: "disable", ids });
  assert.equal((await cards()).length, 2);
  await approve(server, "knowledge_toggle");
  assert.deepEqual(await cards(), []);
});
