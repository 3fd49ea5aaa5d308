/*
 * Feeds the file readers real and hand-built input: office workbooks, ZIP archives, knowledge
 * packs and CSV. Besides the right result, the tests check that the work stays bounded, so input
 * that is small but expands, repeats or is damaged ends in a cut, a cap or a `KnowledgeError`. Two
 * tests need an outside program and are skipped where it isn't installed.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import { deflateRawSync } from "node:zlib";
import { KnowledgeError } from "@plenvaro/knowledge";
import { readCsv, readSpreadsheet, SHEET_LIMITS, unzipFiles, xmlUnescape } from "@plenvaro/knowledge/files";
import { GridBuilder, workbookBudget } from "../src/files/sheet-grid.ts";
import { parseKnowledgePack } from "../src/imports/packs/read-pack.ts";

/**
 * Gives false when the program is found, so the test runs, and otherwise the text that the runner
 * shows as the reason for skipping.
 */
const skipWithout = (program: string) => spawnSync("which", [program]).status !== 0 && `${program} is not installed`;

function scratch(t: TestContext): string {
  const directory = mkdtempSync(join(tmpdir(), "files-"));
  // Registered with the test, so the directory also goes when an assertion fails.
  t.after(() => rmSync(directory, { recursive: true, force: true }));
  return directory;
}

test("workbooks that an office program wrote read alike in both formats", { skip: skipWithout("soffice") }, (t) => {
  const cwd = scratch(t);
  // Each is longer than a record.
  const [chinese, latin] = ["保修两年，寄回即可。".repeat(900), "warranty.".repeat(1200)];
  const text = (value: string, more = "") =>
    `<t:table-cell o:value-type="string" ${more}><x:p>${value}</x:p></t:table-cell>`;
  const number = (value: number) => `<t:table-cell o:value-type="float" o:value="${value}"/>`;
  // The first cell spans two columns, and its text is expected in both. The formula cell also
  // holds its result "ab", which is what the reader must give instead of the formula.
  const rows = [
    text("问题 &amp; 答案", 't:number-columns-spanned="2" t:number-rows-spanned="1"'),
    text(chinese) + text(latin),
    [12, 1.5, -0.07, 3.14159].map(number).join(""),
    text("ab", 't:formula="of:=&quot;a&quot;&amp;&quot;b&quot;"'),
    `<t:table-cell t:style-name="day" o:value-type="date" o:date-value="2025-03-01"/>
     <t:table-cell t:style-name="hour" o:value-type="time" o:time-value="PT09H30M00S"/>
     <t:table-cell t:style-name="share" o:value-type="percentage" o:value="0.15"/>`,
  ];
  const ns = (name: string) => `"urn:oasis:names:tc:opendocument:xmlns:${name}:1.0"`;
  const document = `<?xml version="1.0" encoding="UTF-8"?>
    <office:document xmlns:office=${ns("office")} xmlns:o=${ns("office")} xmlns:t=${ns("table")} xmlns:x=${ns("text")}
      xmlns:n=${ns("datastyle")} xmlns:s=${ns("style")} xmlns:of="urn:oasis:names:tc:opendocument:xmlns:of:1.2"
      office:mimetype="application/vnd.oasis.opendocument.spreadsheet">
    <o:automatic-styles><s:style s:name="hidden" s:family="table"><s:table-properties t:display="false"/></s:style>
      <n:date-style s:name="N1"><n:year n:style="long"/><n:text>年</n:text><n:month/><n:text>月</n:text><n:day/></n:date-style>
      <n:time-style s:name="N2"><n:hours/><n:text>:</n:text><n:minutes n:style="long"/></n:time-style>
      <n:percentage-style s:name="N3"><n:number n:decimal-places="0" n:min-integer-digits="1"/><n:text>%</n:text></n:percentage-style>
      ${["day", "hour", "share"].map((name, n) => `<s:style s:name="${name}" s:family="table-cell" s:data-style-name="N${n + 1}"/>`).join("")}
    </o:automatic-styles>
    <o:body><o:spreadsheet>
      <t:table t:name="问答">${rows.map((row) => `<t:table-row>${row}</t:table-row>`).join("")}</t:table>
      <t:table t:name="成本" t:style-name="hidden"><t:table-row>${text("八元")}</t:table-row></t:table>
    </o:spreadsheet></o:body></office:document>`;
  writeFileSync(join(cwd, "a.fods"), document);

  for (const format of ["xls", "xlsx"] as const) {
    // The profile lies in the scratch directory, so the conversion doesn't touch the user's own
    // office settings and is cleaned up with the rest.
    spawnSync(
      "soffice",
      [`-env:UserInstallation=file://${cwd}/profile`, "--headless", "--convert-to", format, "a.fods"],
      { cwd },
    );
    const bytes = readFileSync(join(cwd, `a.${format}`));
    // Dates, times and shares are stored as numbers with a format, and they come back as readable
    // text: 0.15 as "15%", and the date in ISO form although its style writes 年 and 月.
    const expected = [
      ["问题 & 答案", "问题 & 答案"],
      [chinese, latin],
      ["12", "1.5", "-0.07", "3.14159"],
      ["ab"],
      ["2025-03-01", "09:30", "15%"],
    ];
    // The second sheet, 成本, is hidden by its style and must not show up.
    assert.deepEqual(readSpreadsheet(format, bytes), [{ name: "问答", rows: expected }]);

    // Whichever byte is damaged, the reader ends: with grids, or with its own error.
    for (let at = 0; at < bytes.length; at += at < 1200 ? 3 : 97) {
      try {
        // `Buffer.from` copies the bytes, so each round damages a single byte of an intact
        // workbook. The first 1200 offsets are sampled densely, every third one, and the rest
        // every 97th.
        readSpreadsheet(format, Buffer.from(bytes).fill(at % 2 ? 0xff : 0x01, at, at + 1));
      } catch (error) {
        assert.ok(error instanceof KnowledgeError, `${format} at ${at}: ${String(error)}`);
      }
    }
  }
});

test("an archive gives its files, within a cap on all of them together", { skip: skipWithout("zip") }, (t) => {
  const cwd = scratch(t);
  const zipped = (...names: string[]) => spawnSync("zip", ["-q", "-", ...names], { cwd }).stdout;
  for (const name of ["说明.md", ".DS_Store"]) writeFileSync(join(cwd, name), "你好".repeat(50));
  assert.deepEqual(unzipFiles(zipped("说明.md", ".DS_Store")), [{ path: "说明.md", content: "你好".repeat(50) }]);

  const large = ["a", "b", "c", "d", "e"];
  for (const name of large) writeFileSync(join(cwd, name), Buffer.alloc(7 * 1024 * 1024));
  // The zeros compress to almost nothing, so it is the unpacked size that counts. Four files of 7
  // MiB pass with 28 MiB, and the fifth, which makes 35, is the one named.
  assert.throws(() => unzipFiles(zipped(...large)), /太大了，收不了：e/);
});

test("entries that share one long stream, which inflates to nothing, count against the cap", () => {
  // 200,000 blocks of five bytes make 1,000,000 bytes to read without any output. A cap on the
  // output alone would not notice them.
  const emptyBlocks = Buffer.alloc(5 * 200_000, Buffer.from("000000ffff", "hex"));
  // The 30 bytes in front take the place of a local file header, and the deflated empty string
  // ends the stream.
  const data = Buffer.concat([Buffer.alloc(30), emptyBlocks, deflateRawSync("")]);
  const [entry, end] = [
    Buffer.alloc(47).fill("PK\x01\x02", 0, 4).fill("a", 46),
    Buffer.alloc(22).fill("PK\x05\x06", 0, 4),
  ];
  // In a ZIP directory entry, offset 10 holds the method (8 is deflate), 20 the compressed size
  // and 28 the length of the name. The offset of the local header stays 0, so all 40 copies of the
  // entry point at the same stream.
  entry.writeUInt16LE(8, 10);
  entry.writeUInt32LE(data.length - 30, 20);
  entry.writeUInt16LE(1, 28);
  end.writeUInt16LE(40, 10);
  end.writeUInt32LE(data.length, 16);
  // Forty entries of about 1 MB come to some 40 MB of reading, from a file of little more than 1
  // MB.
  assert.throws(() => unzipFiles(Buffer.concat([data, Buffer.alloc(47 * 40, entry), end])), /太大了/);
});

test("a long text that a workbook shares or merges over many cells is counted for each of them", () => {
  const long = "a".repeat(30_000);
  // Three ways to multiply one text of 30,000 characters: set it in 2000 rows, which would be 60
  // million characters, merge it over 2001 rows, or double it within a single cell.
  const fills = [
    (grid: GridBuilder) => Array.from({ length: 2000 }, (_, row) => grid.set(row, 0, long)),
    (grid: GridBuilder) => grid.merge({ r1: 0, c1: 0, r2: 2000, c2: 0 }),
    (grid: GridBuilder) => grid.set(1, 0, long + long),
  ];
  for (const fill of fills) {
    const grid = new GridBuilder(workbookBudget());
    grid.set(0, 0, long);
    fill(grid);
    const { rows, cut } = grid.finish("");
    // Every fill has to report the cut, and the rows must stop well before the 2000 that were
    // asked for.
    assert.deepEqual([cut, rows.length < 1000], [true, true]);
  }
});

test("a pack can't multiply its work, its cards or its warnings", () => {
  const read = (content: string) => {
    const pack = parseKnowledgePack([
      { path: "pack.yaml", content: "name: a\nversion: 1" },
      { path: "a.md", content },
    ]);
    return pack.ok ? [pack.entries.length, pack.warnings.length] : pack.code;
  };
  // 300,000 headings of 4 characters are 1.2 million characters, and the pack is refused as a
  // whole.
  assert.equal(read("# a\n".repeat(300_000)), "too_large");
  // A heading without a body makes no entry. The 1000 headings give 101 warnings, not one each.
  assert.deepEqual(read("# a\n".repeat(1000)), [0, 101]);
  assert.deepEqual(read(`---\nsource_paths: [${"a,".repeat(5000)}]\n---\n# a\nb`), [0, 1]);
});

test("CSV: delimiters, quotes, line ends, GB18030 and the cut", () => {
  // The semicolon wins in the first text, with two against one comma, but in the second it stands
  // inside quotes and doesn't count. A byte order mark is dropped, a quote in mid-cell is kept as
  // it is, and a final line end adds no row. A blank line gives a row with one empty cell.
  const cases = {
    "a,b;c;d": [["a,b", "c", "d"]],
    '\uFEFF"a;b;""c""",5" pipe\r\n"x\ny",\r': [
      ['a;b;"c"', '5" pipe'],
      ["x\ny", ""],
    ],
    "a\tb\n\nc": [["a", "b"], [""], ["c"]],
  };
  for (const [text, rows] of Object.entries(cases)) assert.deepEqual(readCsv(text), rows);
  // These bytes aren't valid UTF-8, so they are read as GB18030.
  assert.deepEqual(readSpreadsheet("csv", Buffer.from("cecacce2", "hex"))[0]?.rows, [["问题"]]);
  const isCut = (rows: number) => readSpreadsheet("csv", Buffer.from("a\n".repeat(rows)))[0]?.cut;
  // Exactly the limit is no cut, and `cut` is then absent rather than false. One row more sets it.
  assert.deepEqual([isCut(SHEET_LIMITS.rows), isCut(SHEET_LIMITS.rows + 1)], [undefined, true]);
  // Character codes that are zero or out of range vanish, and unknown names stay as written.
  // "constructor" is one of those, although a lookup in a plain object would find it. "&amp;lt;"
  // is unescaped once, not twice.
  assert.equal(xmlUnescape("&#x41;&#65;&#0;&#x110000;&nbsp;&constructor;&amp;lt;"), "AA&nbsp;&constructor;&lt;");
});
