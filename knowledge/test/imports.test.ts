/*
 * Checks how outside material is turned into knowledge: sheets, Markdown and long tables are cut
 * into rows, sections, chunks and batches, JSON replies are read into facts and conflicts, and
 * facts are merged and grouped by product. Images and shortened links are then matched to the
 * cards and documents they belong to. The functions are called directly on small literal inputs,
 * and two helpers build materials and facts in which only the fields under test vary.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { extractBatches, splitBatch } from "../src/imports/extraction/batches.ts";
import { groupByProduct, parseConflicts } from "../src/imports/extraction/conflicts.ts";
import { dedupeFacts, parseFacts } from "../src/imports/extraction/facts.ts";
import { planImportImages } from "../src/imports/extraction/images.ts";
import { rowsOf, ruleMapping } from "../src/imports/faq/rows.ts";
import { completeLink } from "../src/imports/links.ts";
import { type ImportMaterial, type MaterialSection, sheetSections } from "../src/imports/material.ts";
import { splitFrontMatter } from "../src/imports/packs/front-matter.ts";
import { ingestMarkdown } from "../src/imports/packs/ingest.ts";
import { splitMarkdownSections } from "../src/imports/packs/markdown-sections.ts";
import { brandWords, parseProductName } from "../src/imports/product-names.ts";
import { sanitizeUploadFilename } from "../src/imports/upload-checks.ts";

function materialOf(sections: MaterialSection[]): ImportMaterial {
  return { ref: "r", title: "t", kind: "web", via: "web", sections, parts: [], related: [], unreadable: [] };
}
const factOf = (product: string, statement: string, material = materialOf([]), locator = "") => {
  return { product, statement, material, locator, topic: "", market: "all", status: "unknown" };
};

// Both path styles reduce to the last segment, and leading dots and the control character go too.
// The long name is cut to 116 letters plus the four of ".pdf", 120 in all, so the cut comes out of
// the stem and not the extension. A name made only of dots and spaces leaves nothing and throws.
test("an upload's name loses its path, and keeps its extension", () => {
  for (const name of ["../../a.pdf", "C:\\docs\\a.pdf", "..a\u0007.pdf"])
    assert.equal(sanitizeUploadFilename(name), "a.pdf");
  assert.equal(sanitizeUploadFilename(`${"a".repeat(300)}.pdf`), `${"a".repeat(116)}.pdf`);
  assert.throws(() => sanitizeUploadFilename(". .."), /没有名字/);
});

// Row numbers count from 1 and include the title row, so the first data row is 3. Rows 3 to 5
// share a question and merge, with the repeated answer kept once. The blank row 6 ends that run,
// which is why row 7 stands alone despite asking the same. Of the blank row, the question without
// an answer and the repeated header, just one adds to the skipped count.
test("a sheet's header is found below its title, and only neighbouring rows merge", () => {
  const lines = "问答表,问答表|问题分类,标准问题,参考答案|,甲,一|,甲,二|,甲,一|,,|,甲,三|,乙,|,标准问题,参考答案";
  const grid = { name: "s", rows: lines.split("|").map((line) => line.split(",")) };
  const { rows, skipped } = rowsOf({ grids: [grid], mappings: [ruleMapping(grid) ?? assert.fail()] });
  assert.deepEqual([rows.map(({ row, answer }) => `${row}:${answer}`), skipped], [["3:一\n二", "7:三"], 1]);
});

test("front matter and sections, as people write them", () => {
  // The input packs in a byte order mark, mixed line endings, a second colon in a value, a hash
  // inside and outside quotes, and a quoted comma in an inline list. A list item before any key
  // and an indented key are left out with a warning instead of failing the parse.
  const { values, body, warnings } = splitFrontMatter(
    "\uFEFF---\r\n- x\ntitle: a: b # c\nq: 'x # y'\nlist:\n- a\n  - b\n  k: v\nin: [a, \"b,c\"]\n---\n# T\n前言\n## A\n```\n~~~\n## no\n```\n## B\nb",
  );
  assert.deepEqual(Object.fromEntries(values), { title: "a: b", q: "x # y", list: ["a", "b"], in: ["a", "b,c"] });
  assert.deepEqual(warnings, ["忽略无归属的列表项：- x", "忽略不支持的缩进行：k: v"]);
  // Text under the top heading goes to the fallback title F. The tildes don't close a fence opened
  // with backticks, so the heading inside it stays code and makes no section.
  assert.deepEqual(
    splitMarkdownSections(body, "F").map(({ title }) => title),
    ["F", "A", "B"],
  );
});

test("a chunk's headings push none of its text out", () => {
  const body = "0123456789".repeat(25);
  const chunks = ingestMarkdown(`# 台灯\n### 保修\n${body}`, { id: "s", ref: "r" }, { maxChars: 100 });
  assert.ok(chunks.every(({ chars }) => chars <= 100));
  // Taking the heading path off each chunk and joining the rest must give back all 250 characters,
  // which rules out both lost text and overlap between chunks.
  assert.equal(chunks.map(({ text }) => text.replace("台灯 > 保修\n\n", "")).join(""), body);
});

test("a long table is cut with its header, and a half knows where it stands", () => {
  const rows = [["型号", "重量"], ...Array.from({ length: 300 }, (_, n) => [`L${n}`, "2 kg"])];
  // The huge limit given to sheetSections leaves the cutting to extractBatches, whose limit of
  // 3000 the 300 rows exceed.
  const [first, second] = extractBatches(materialOf(sheetSections([{ name: "规格", rows }], 1e6)), 3000);
  assert.match(second?.text ?? "", /^### 位置：规格\n（表头，接上一截）\n\| 型号 \| 重量 \|\n/);
  // A half made by splitBatch carries the location marked as continued and starts on a whole row,
  // but unlike a later batch it doesn't repeat the table header.
  assert.match(splitBatch(first ?? assert.fail())?.[1].text ?? "", /^### 位置：规格（接上一截）\n\| L\d+ /);
});

test("a reply that was cut off keeps its whole facts, and a conflict needs two facts that were shown", () => {
  // The first statement holds an escaped quote and a brace, so finding where an object ends must
  // respect strings. The one-character statement is dropped although its object is complete, the
  // unfinished one is dropped too, and an unknown market falls back to "all".
  const facts = parseFacts(
    '{"facts": [{"statement":"say \\"}\\" now","market":"mars"},{"statement":"短"},{"statement":"cut',
  );
  assert.deepEqual(
    facts.map(({ statement, market }) => [statement, market]),
    [['say "}" now', "all"]],
  );
  // Ids may come as "#1" or as numbers. In the first conflict 9 was not shown, which leaves one id
  // and drops the conflict; in the second the repeated 2 collapses, giving 1 and 2.
  const reply = JSON.stringify({
    conflicts: [
      { ids: ["#1", 9], issue: "x" },
      { ids: ["#1", 2, 2], issue: "y" },
    ],
  });
  assert.deepEqual(
    parseConflicts(reply, new Set([1, 2])).map(({ ids }) => ids),
    [[1, 2]],
  );
});

test("facts repeat only for the same product and figure, and group across a brand's name", () => {
  // Spacing, letter case and a final full stop don't make a fact new, but the decimal point does:
  // 1.5 and 15 stay apart. The first of two equal facts is the one kept.
  const facts = [factOf("A", "重 1.5 kg"), factOf("A", "重1.5 KG。"), factOf("A", "重 15 kg"), factOf("B", "重 15 kg")];
  assert.deepEqual(dedupeFacts(facts), facts.toSpliced(1, 1));
  const groups = groupByProduct(["Acme Luna 2", "Acme Sol", "luna2", "Acme", "通用"].map((name) => factOf(name, "")));
  assert.deepEqual(
    groups.map((group) => group.map(({ product }) => product).join()),
    ["Acme Luna 2,luna2", "Acme Sol", "Acme,通用"],
  );
  // A brand word must lead different product names. "X1" and "Lamp" each lead two names here and
  // still don't count, nor does the two-word second argument add anything.
  assert.deepEqual(brandWords(["Acme Luna", "Acme Sol", "X1 Pro", "X1 Max", "Lamp 1", "Lamp 2"], "Two Words"), [
    "acme",
  ]);
  // The brand is stripped only if a real name remains: "Acme 2" keeps it, since a bare number
  // would say too little, while the brand alone gives an empty main name.
  assert.deepEqual(
    ["ACME", "Acme 2", "Acme台灯（青春版）", "Acme Luna (L-200)"].map((name) => parseProductName(name, ["acme"]).main),
    ["", "Acme 2", "台灯", "Luna"],
  );
});

test("an image in two sections is planned once, for the cards of both", () => {
  const images = [{ name: "a", bytes: new Uint8Array(5000) }];
  const material = materialOf(["甲", "乙", "丙"].map((name) => ({ locator: [name], text: "", images })));
  // The second locator lies below section 乙 and still counts as that section. 丙 holds the image
  // too but has no card, so it adds nothing.
  const landed = ["甲", "乙 › 二"].map((locator) => ({ fact: factOf("A", "", material, locator), card_id: locator }));
  assert.deepEqual(
    planImportImages([material], landed).map(({ card_ids }) => card_ids),
    [["甲", "乙 › 二"]],
  );
});

test("a shortened link is completed only where one document fits", () => {
  const known = [
    "https://shop.example/faq",
    "https://shop.example/faq-2",
    `https://a.feishu.cn/docx/${"x".repeat(27)}`,
  ];
  // The stem ending in "faq" equals one known address, so the longer "faq-2" doesn't make it
  // ambiguous, whereas "f" fits both. A document token cut short without dots is still completed.
  // A cut inside the host name stays incomplete even though one known address begins that way.
  const cases = {
    "https://shop.example/faq...": "completed",
    "https://shop.example/f…": "incomplete",
    "https://a.feishu.cn/docx/xxxx": "completed",
    "https://a.f…": "incomplete",
    "https://other.example/a": "ok",
  };
  for (const [link, kind] of Object.entries(cases)) assert.equal(completeLink(link, known).kind, kind, link);
});
