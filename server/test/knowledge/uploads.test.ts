/*
 * Sends sheets, packs and broken files through the import API and checks which statements end up
 * in force, which wait for a person and which are refused. Most tests use a server in the same
 * process; the one about kills needs a child process, because SIGKILL would end the test run too.
 * Statements are read back after each import, so the tests see the outcome of a whole job and not
 * only its reply.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ImportView } from "@plenvaro/api";
import { addModelSource, dataOf, startChildServer, startTestServer } from "@plenvaro/server/testing";
import { approve, IMPORTS, importSheet, sendFile, statements, workbookOf, zipOf } from "./import-kit.ts";

const MANIFEST = "name: 台灯\nversion: 1.0.0\n";

test("the owner's sheet is in force at once, and a later version replaces only what changed", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const header = ["问题", "答案"];
  // The second question has no answer, so it is the one row counted as skipped.
  const sheet = await workbookOf([header, ["保修多久？", "两年"], ["防水吗？", ""], ["多重？", "1.5 kg"]]);
  assert.equal((await importSheet(server, owner, "faq.xlsx", sheet)).faq.skipped, 1);
  assert.deepEqual(await statements(owner), ["问：保修多久？\n答：两年", "问：多重？\n答：1.5 kg"]);
  assert.equal((await importSheet(server, owner, "faq.xlsx", sheet)).learned, 0);

  // The later sheet has one row. "多重" without its question mark still matches "多重？", so the answer
  // changes from 1.5 kg to 15 kg. The warranty row is gone from the sheet and is reported, but its
  // statement stays in force.
  const later = await importSheet(server, owner, "faq.xlsx", await workbookOf([header, ["多重", "15 kg"]]));
  assert.match(later.summary ?? "", /1 条答案变了.*1 条表里没有了/);
  assert.deepEqual(await statements(owner), ["问：保修多久？\n答：两年", "问：多重\n答：15 kg"]);
  // Another brand gets a 404 for this import's id, as if it didn't exist.
  assert.equal((await (await server.addBrand()).get(`${IMPORTS}/${later.id}`)).status, 404);
});

test("in a company a member's sheet waits for the approver, and one question keeps an answer for each product", async (t) => {
  const server = await startTestServer(t);
  const { identity } = server.inside;
  identity.updateOrganization(identity.requireWorkspace(server.owner.workspace_id).org_id ?? "", { mode: "company" });
  const member = await server.addPerson();
  // The two rows ask the same thing and differ only in the model column. The model goes into the
  // question as 【L1】 or 【L2】, which keeps the second answer from replacing the first.
  await importSheet(server, member, "faq.csv", "Question;Answer;型号\n多重;1 kg;L1\n多重;2 kg;L2\n");
  assert.deepEqual(await statements(member), []);
  await approve(server, "knowledge_batch");
  assert.deepEqual(await statements(member), ["问：【L1】多重\n答：1 kg", "问：【L2】多重\n答：2 kg"]);
  assert.equal((await member.post("/v1/knowledge/packs", { files: [] })).status, 403);
});

test("columns that a model guessed wait on a card, and are read as the person corrected them", async (t) => {
  const server = await startTestServer(t);
  const model = await addModelSource(t, server.owner);
  // The guess has the columns the wrong way round, with the question in B and the answer in A. Had
  // it been applied unasked, the statement would come out reversed.
  const guess = { sheet: "CSV", faq: true, header_row: 1, question: "B", answer: "A" };
  model.answers.push({ text: JSON.stringify({ sheets: [guess] }) }, { text: '{"1":"postsales"}' });
  assert.equal((await importSheet(server, server.owner, "a.csv", "客户说,我们说\n灯不亮,换灯泡\n")).learned, 0);

  const columns = [
    { field: "question", col: 0 },
    { field: "answer", col: 1 },
  ];
  // The correction counts columns from 0, while the guess used letters, and gives the header row
  // as a string.
  const edited_payload = { sheets: [{ sheet: "CSV", header_row: "1", columns }] };
  await approve(server, "knowledge_mapping", { action: "approve_edited", edited_payload });
  await server.waitForEvent("knowledge.card.activated");
  assert.deepEqual(await statements(server.owner), ["问：灯不亮\n答：换灯泡"]);
});

test("a pack's entries are in force unless they commit the brand, and the same pack adds nothing", async (t) => {
  const { owner } = await startTestServer(t);
  const packOf = (colour: string) =>
    zipOf({
      "lamp/pack.yaml": MANIFEST,
      "lamp/01-lamp.md": `# 台灯\n## 颜色\n${colour}\n## 材质\n铝`,
      "lamp/08-policies.md": "## 退货\n找客服",
    });
  const imported = async (colour: string) =>
    (await sendFile(owner, "packs", "p.zip", await packOf(colour))).data?.imported;
  // The first pack brings three entries: colour, material and returns. The same pack again brings
  // 0, and a new colour brings 1, which takes the place of "白色". The returns policy stays
  // proposed.
  assert.deepEqual([await imported("白色"), await imported("白色"), await imported("黑色")], [3, 0, 1]);
  assert.deepEqual([await statements(owner), await statements(owner, "proposed")], [["铝", "黑色"], ["找客服"]]);
});

test("sections under one title all stay, also in a file that calls itself stale", async (t) => {
  const { owner } = await startTestServer(t);
  const sections = "---\nverification: stale\n---\n## 颜色\n白色\n## 颜色\n黑色";
  await sendFile(owner, "packs", "p.zip", await zipOf({ "pack.yaml": MANIFEST, "x.md": sections }));
  // Both sections have the heading 颜色, so a key made of the title alone would lose one of them. A
  // set is compared because their order doesn't matter here.
  assert.deepEqual(new Set(await statements(owner)), new Set(["白色", "黑色"]));
});

test("a disguised file, a path that climbs out and a pack that inflates are refused, and nothing is stored", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const harmless = await zipOf({ "pack.yaml": MANIFEST, "aa/x.md": "x" });
  // Both names are seven bytes long, so the lengths and offsets inside the zip stay right and only
  // the path is bad. Latin-1 maps each byte to one character and back, which leaves the binary
  // data unchanged.
  const climbing = Buffer.from(harmless.toString("latin1").replaceAll("aa/x.md", "../x.md"), "latin1");
  // 9 MiB of one letter packs down to very little, so the refusal has to come from the unpacked
  // size.
  const bomb = await zipOf({ "pack.yaml": MANIFEST, "x.md": Buffer.alloc(9 * 1024 * 1024, "a") });
  const cases = [
    ["uploads", "faq.xlsx", "%PDF-1.4", "这份文件的名字是 .xlsx，但内容不是 Office 的新格式（不是一个 zip 包）。"],
    ["uploads", "a.txt", "a\0b", "这份文件的名字是 .txt，但内容不是纯文本（可能是改了名字的其他文件）。"],
    ["packs", "p.zip", climbing, "包里有路径穿越：../x.md"],
    ["packs", "p.zip", bomb, "包解开以后太大了，收不了：x.md"],
    ["packs", "p.zip", await zipOf({ "x.md": "x" }), "manifest_missing：包里没有 pack.yaml"],
  ] as const;
  for (const [to, name, content, message] of cases) {
    const { status, error } = await sendFile(owner, to, name, content);
    assert.deepEqual([status, error?.message], [400, message]);
  }
  // A refusal must leave nothing behind in any of three places: the sources, the statements and
  // the stored blobs.
  assert.deepEqual(await dataOf(owner.get("/v1/knowledge/sources")), { items: [] });
  assert.deepEqual(await statements(owner, "proposed,active"), []);
  assert.deepEqual(await server.inside.brands.forWorkspace(owner.workspace_id).blobs.list("knowledge/"), []);
});

test("kills in the middle of a sheet fail its jobs, and a retry leaves each row in force once", async (t) => {
  const features = [import.meta.resolve("./dying-in-import.ts")];
  const server = await startChildServer(t, { features, env: { DIE_AT: "knowledge.card.proposed" } });
  const { owner } = server;
  const questions = Array.from({ length: 180 }, (_, n) => `问 ${n},答 ${n}`);
  // Waits for the kill, starts the server again with the next event to die at, and returns the
  // failed job's id for the retry. The set must be exactly one state, so a job left as running
  // would fail the check.
  async function failedJobAfterKill(DIE_AT: string): Promise<string | undefined> {
    assert.equal(await server.process.ended, "SIGKILL");
    await server.restart({ DIE_AT });
    const { items } = await dataOf(owner.get<{ items: ImportView[] }>(IMPORTS));
    assert.deepEqual([...new Set(items.map(({ state }) => state))], ["failed"]);
    return items[0]?.id;
  }

  // The kill may come before the answer.
  await sendFile(owner, "uploads", "faq.csv", ["问题,答案", ...questions].join("\n")).catch(() => undefined);
  // The first run dies once a card is proposed, and its retry dies once a card is activated. Both
  // leave part of the sheet done, which the last retry has to pick up. The request may break off
  // with the server, so its error is dropped.
  await owner.post(`${IMPORTS}/${await failedJobAfterKill("knowledge.card.activated")}/retry`).catch(() => undefined);
  const retry = await dataOf(owner.post<ImportView>(`${IMPORTS}/${await failedJobAfterKill("")}/retry`));
  await server.waitForEvent("knowledge.import.finished", { subject: retry.id });
  assert.deepEqual(await statements(owner, "proposed"), []);
  // The total equals the 180 questions, so no row was lost and none was written twice.
  assert.equal((await dataOf(owner.get<{ total: number }>("/v1/knowledge/health"))).total, questions.length);
});

test("a workbook that takes more memory than a reader gets fails its job, and the next one is read", async (t) => {
  const server = await startTestServer(t);
  // Six million tags of eight characters make about 48 MB of XML, and a parsed tree takes far more
  // than that.
  const hungry = await zipOf({ "xl/_rels/workbook.xml.rels": "", "xl/workbook.xml": "<sheet/>".repeat(6_000_000) });
  assert.match((await importSheet(server, server.owner, "a.xlsx", hungry)).summary ?? "", /文件太大/);
  // This content starts with a zip signature but holds no archive. Getting its own error shows
  // that the reader works again after the one that ran out of memory.
  assert.match((await importSheet(server, server.owner, "b.xlsx", "PK\x03\x04xl/")).summary ?? "", /不是一个 zip 包/);
});
