import assert from "node:assert/strict";
import { test } from "node:test";
import type { Attachment, MatterEvent } from "@plenvaro/work";
import { startTestServer } from "@plenvaro/server/testing";
import { parseChatImageNote } from "../../../src/knowledge/chat-images/image-notes.ts";
import {
  chatImageReaderOf,
  declineChatImage,
  keepFileOriginal,
  saveChatImage,
} from "../../../src/knowledge/chat-images/index.ts";
import { pickCategory } from "../../../src/knowledge/gaps/categories.ts";
import { gapFieldsOf, needGapQuestion } from "../../../src/knowledge/gaps/needs/gap-fields.ts";
import { type AskRule, matchRule } from "../../../src/knowledge/gaps/routes/ask-rules.ts";
import { hasPlaceholder, splitCiteLines } from "../../../src/knowledge/grounding/cite-lines.ts";
import { type LibraryFact, pickLibrary } from "../../../src/knowledge/grounding/library.ts";
import { evidenceFor, usedByText } from "../../../src/knowledge/grounding/used-sources.ts";
import { messageBrief } from "../../../src/runs/request/message-brief.ts";
import { work as workFeature } from "../../../src/work/feature.ts";
import { brandOf } from "../../runs/run-kit.ts";

test("a library that doesn't fit gives policies a third of the room, and the rest to what is asked", () => {
  const sized = (kind: LibraryFact["kind"], text: string, size: number) => ({ kind, text: text.padEnd(size - 8, ".") });
  const library = [
    sized("policy", "aa bb", 20),
    sized("policy", "aa", 15),
    sized("policy", "zz", 10),
    sized("fact", "yy", 60),
  ];
  assert.deepEqual(pickLibrary(library, { budget: 90, query: "aa bb" }), { facts: library.slice(0, 3), whole: false });
  assert.deepEqual(pickLibrary(library, { budget: 90, query: "bb" }).facts, [library[0], library[2]]);
  assert.equal(pickLibrary(library, { budget: 105, query: "" }).whole, true);
});

test("only the system's own lines leave a draft", () => {
  const cases: [string, ReturnType<typeof splitCiteLines>][] = [
    [
      "Hi\n\n> **依据**：k1, K2**\n\nBye\nSOURCES: K3\n缺资料：无",
      { text: "Hi\n\nBye", used: new Set(["K1", "K2", "K3"]) },
    ],
    ["Hi\r\n**缺资料：**「保修期」\r\n", { text: "Hi", missing: "保修期" }],
    ["Missing: one charger", { text: "Missing: one charger" }],
  ];
  for (const [written, read] of cases) assert.deepEqual(splitCiteLines(written), read);
  const texts = ["Dear [name]", "{{sku}}", "XXX days", "<insert date>", "[removed]", "size XXL"];
  assert.deepEqual(texts.filter(hasPlaceholder), texts.slice(0, 4));
});

test("without a sources line, the figures and profile values that a draft repeats name its sources", () => {
  const product = (text: string): LibraryFact => ({ kind: "product", text });
  const site: LibraryFact = { kind: "profile", text: "官网：Lamp.example" };
  const sources = [product("130ml"), product("３０ml"), product("3 colours"), product("1.25 kg"), site];
  assert.deepEqual(usedByText("We have 3 of the 30ML for 25, at lamp.example.", sources), [site, sources[1]]);

  const url = "https://lamp.example/terms";
  const lookup = {
    mediaOf: () => ["asset://a1", "asset://gone", "javascript:x", "https://lamp.example/a.png", url],
    assetOf: (id: string) => (id === "a1" ? { name: "front" } : undefined),
  };
  const evidence = evidenceFor([{ kind: "policy", id: "f", text: "Terms", tag: "K1", url }], lookup);
  assert.deepEqual(
    evidence.map(({ kind, label }) => `${kind} ${label}`),
    ["image front", "image Terms", "link Terms"],
  );
});

test("a missing text becomes one field for each kind of fact", () => {
  const fields = gapFieldsOf("保修期（几年，整机）、质保范围；公司地址，这个订单的退款、尺寸", {
    channel: "b2b",
    product: "A1",
  });
  assert.deepEqual(
    fields.map((field) => [field.label, field.store, needGapQuestion(field)]),
    [
      ["保修期（几年，整机）、质保范围", "b2b_fact", "保修期"],
      ["公司地址", "company_profile", "公司地址"],
      ["这个订单的退款", "once", "这个订单的退款"],
      ["尺寸", "b2b_fact", "A1 的尺寸"],
    ],
  );
  assert.equal(gapFieldsOf("颜色、香味", { channel: "support" }).length, 1);
});

test("the most specific rule is chosen, and the newest among equals", () => {
  const rule = (id: string, more: Partial<AskRule>): AskRule => ({
    id,
    created_at: id,
    channels: [{ kind: "sheet", url: "u" }],
    ...more,
  });
  const rules = [
    rule("1", { category: "售后" }),
    rule("2", { category: "warranty" }),
    rule("3", { role_id: "r" }),
    rule("4", { channels: [] }),
  ];
  assert.equal(matchRule(rules, { role_id: "r", category: "售后" }, [])?.id, "2");
  assert.equal(
    matchRule([...rules, rule("0", { role_id: "r", category: "售后" })], { role_id: "r", category: "售后" }, [])?.id,
    "0",
  );
  assert.equal(matchRule(rules, { role_id: "other", category: "物流" }, []), undefined);
  assert.equal(pickCategory("是「海外 物流」。", ["物流", "海外物流"]), "海外物流");
});

test("what a vision model says of an image is read leniently, and reaches the agent fenced and numbered", () => {
  assert.deepEqual(parseChatImageNote("一盏灯"), { kind: "other", summary: "一盏灯", text: "" });
  assert.deepEqual(parseChatImageNote('{"kind":"cat","text":" L1 "}'), { kind: "other", summary: "", text: "L1" });
  assert.equal(parseChatImageNote('{"kind":"photo"}'), undefined);
  const image: Attachment = { id: "c", kind: "image", name: "a.png" };
  const message = (...attachments: Attachment[]) => ({ text: "", attachments }) as MatterEvent;
  const brief = messageBrief(message({ ...image, text: "一盏灯" }), [message(image, image)]);
  assert.match(brief, /^（用户只发了图，没说话）\n\n［图3：a.png（编号 c）］\n<.+>\n一盏灯\n<.+>$/);
});

test("a message arrives although its image can't be read or its file can't be kept", async (t) => {
  const complete = t.mock.fn(async () => "一盏灯");
  const read = (size: number) => chatImageReaderOf(complete)({ bytes: new Uint8Array(size), mime: "image/png" });
  assert.deepEqual([(await read(1))?.summary, await read(6_000_000)], ["一盏灯", undefined]);
  complete.mock.mockImplementation(() => Promise.reject(new Error("No vision")));
  assert.equal(await read(1), undefined);

  const putFile = t.mock.fn(async (_matter: string, { length }: Uint8Array) => ({
    id: "f",
    mime: "a/b",
    size: length,
  }));
  const keep = () => keepFileOriginal({ putFile }, "m", { data: "YWJj" }, { name: "a" });
  assert.deepEqual(await keep(), { name: "a", id: "f", kind: "file", mime: "a/b", size: 3 });
  putFile.mock.mockImplementation(() => Promise.reject(new Error("Disk full")));
  assert.deepEqual(await keep(), { name: "a" });
});

test("a declined image can still be saved, once, and then stays saved", async (t) => {
  const { work } = await brandOf(await startTestServer(t)).use(workFeature);
  const { id: matter_id } = work.createMatter({ kind: "conversation", title: "灯" });
  const attachments: Attachment[] = [{ id: "c", kind: "image", name: "a.png" }];
  work.appendEvent(matter_id, { kind: "human_message", text: "看", actor: { kind: "person", id: "p" }, attachments });
  const save = t.mock.fn(async () => "asset_1");
  const deps = {
    work,
    save,
    now: () => "2026-01-01T00:00:00.000Z",
    attachments: { read: async () => Buffer.from("x") },
  };
  const input = { matter_id, attachment_id: "c", by: "p", tags: [" 灯 ", "灯", ""] };
  assert.equal(declineChatImage(deps, input)?.library?.state, "declined");
  await Promise.all([saveChatImage(deps, input), saveChatImage(deps, input)]);
  await saveChatImage(deps, input);
  assert.partialDeepStrictEqual(declineChatImage(deps, input)?.library, {
    state: "saved",
    asset_id: "asset_1",
    tags: ["灯"],
  });
  assert.equal(save.mock.callCount(), 1);
});
