/*
 * Runs the search tools against real files and a real ripgrep process, and compares the exact text
 * that the model would get. `searchIn` prepares each case: it writes the files with fixed
 * modification times, collects logged warnings and loads the subprocess runtime before the plugin
 * under test. Most tests then go through a table of calls and expected texts. Two checks skip the
 * tools and call `parseMatches` and `pathsView` directly.
 */
import assert from "node:assert/strict";
import { mkdirSync, readFileSync, renameSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { test, type TestContext } from "node:test";
import { LocalSpillStore } from "@quorvane-ai/kiv-spill-local";
import { LocalSubprocessRuntime } from "@quorvane-ai/kiv-subprocess-local";
import { startFileTools, textOf } from "@quorvane-ai/kiv-tool-fs/testing";
import { parseMatches } from "../src/find-matches.ts";
import * as searchTools from "../src/index.ts";
import { pathsView } from "../src/result-view.ts";

const empty = (names: string): Record<string, string> => Object.fromEntries(names.split(" ").map((name) => [name, ""]));

/** The files get their modification times in the order given. */
async function searchIn(
  t: TestContext,
  files: Record<string, string | Buffer>,
  config: Partial<searchTools.SearchConfig> = {},
) {
  const tools = await startFileTools(t);
  // JavaScript objects list integer-like keys first, so a file named just `1` would lose its place
  // in the given order.
  for (const [index, [name, content]] of Object.entries(files).entries()) {
    mkdirSync(dirname(tools.at(name)), { recursive: true });
    writeFileSync(tools.at(name), content);
    // The times are whole seconds from 1 upwards. Without them, files written in quick succession
    // could share a time and the expected order would be left to chance.
    utimesSync(tools.at(name), index + 1, index + 1);
  }
  // Must be in place before the plugins load and tools are called, or earlier warnings would be
  // missed.
  const warnings: unknown[] = [];
  t.mock.method(tools.root.logger, "warn", (...parts: unknown[]) => warnings.push(...parts));
  await tools.root.plugin(LocalSubprocessRuntime);
  await tools.root.plugin(searchTools, config);
  return { ...tools, warnings, text: async (name: string, args: object) => textOf(await tools.call(name, args)) };
}

test("glob lists hidden and ignored files, oldest first, and nothing of version control", async (t) => {
  const files = empty("src/lib/z.txt .hidden/a.txt .git/b.txt src/c.txt lib/src/d.txt -x/e.txt src/lib/deep/f.txt");
  // The ignore file names `c.txt`, yet `src/c.txt` is expected below, which shows that ignore
  // rules don't apply to glob. `.git/b.txt` must stay out even when the pattern names its
  // directory.
  const { text } = await searchIn(t, { ...files, ".ignore": "c.txt" });
  const cases: [object, string][] = [
    [{ pattern: "?.txt" }, "src/lib/z.txt\n.hidden/a.txt\nsrc/c.txt\nlib/src/d.txt\n-x/e.txt\nsrc/lib/deep/f.txt"],
    [{ pattern: "src/lib/*.txt" }, "src/lib/z.txt"],
    [{ pattern: "src/**" }, "src/lib/z.txt\nsrc/c.txt\nsrc/lib/deep/f.txt"],
    [{ pattern: "*", path: "-x" }, "-x/e.txt"],
    [{ pattern: ".git/*" }, "No files found"],
  ];
  for (const [args, expected] of cases) assert.equal(await text("glob", args), expected);
});

test("a list over the cap is sampled across the top-level entries", async (t) => {
  const files = empty("a/1 a/2 a/3 a/4 a/5 b/1 b/2 b/3 top");
  const sampled = "top-level entries this pattern matched instead of taken in modification-time order.";
  // With room for 4, each of `a`, `b` and `top` gets a place and the one left over goes to `a/2`.
  // With room for 2, only two of the three entries are represented. Inside `a/` the first two
  // files are expected, with no mention of sampling.
  const cases: [max: number, path: string | undefined, page: string][] = [
    [4, undefined, `a/1\na/2\nb/1\ntop\n\n(Showing 4 of 9 paths, sampled across 3 of the 3 ${sampled} The complete`],
    [2, "./", `./a/1\n./b/1\n\n(Showing 2 of 9 paths, sampled across 2 of the 3 ${sampled} Narrow path`],
    [2, "a/", "a/1\na/2\n\n(Showing 2 of 5 paths. The complete result could not be saved"],
  ];
  for (const [globMaxResults, path, page] of cases) {
    const { text } = await searchIn(t, files, { globMaxResults, sampleOverCapGlobResults: true });
    // Only the beginning is compared, up to the length of the expected text, so the rest of the
    // note may change freely.
    assert.equal((await text("glob", { pattern: "*", path })).slice(0, page.length), page);
  }
});

test("grep gets along with odd lines, odd names and patterns that look like options", async (t) => {
  // The byte 0xFF never occurs in valid UTF-8, so `b.txt` has a line that can't be shown as text.
  // The carriage returns in `a.md` must not show up in the result.
  const files = {
    "a.md": "no\r\n--pre hit\r\n",
    "b.txt": Buffer.from("hit \xff\n", "latin1"),
    "c.js": "hit 日本語日本語",
  };
  // Twelve bytes hold `hit ` (4) and two Japanese characters of 3 bytes each, which makes 10. A
  // third would make 13, so the line is cut before it and not inside it.
  const { text, at } = await searchIn(t, files, { grepMaxLineBytes: 12 });
  // The name is built from bytes, because a string would be encoded as valid UTF-8. The result
  // shows the odd byte as U+FFFD.
  writeFileSync(Buffer.concat([Buffer.from(at("d")), Buffer.from("\xff.css", "latin1")]), "hit");
  const cases: [object, string][] = [
    [{ pattern: "--pre", include: "" }, "Found 1 match\n\na.md\nLine 2: --pre hit"],
    [{ pattern: "hit", include: "*.{txt,csv}" }, "Found 1 match\n\nb.txt\nLine 1: (line is not valid UTF-8)"],
    [{ pattern: " ", path: "c.js" }, "Found 1 match\n\nc.js\nLine 1: hit 日本 (line truncated)"],
    [{ pattern: "hit", include: "*.css" }, "Found 1 match\n\nd\uFFFD.css\nLine 1: hit"],
    [{ pattern: "absent" }, "No matches found"],
    [{ pattern: "hit", include: "*.absent" }, "No matches found"],
  ];
  for (const [args, expected] of cases) assert.equal(await text("grep", args), expected);
});

test("a path of one dash is a name, and a glob that begins with # is no comment", async (t) => {
  // Both files contain the hit, so a glob `#*#` that was taken for a comment would let `-/a`
  // through as well and the expected results would differ.
  const { text } = await searchIn(t, { "-/a": "hit", "#b#": "hit" });
  const cases: [string, object, string][] = [
    ["glob", { pattern: "*", path: "-" }, "./-/a"],
    ["grep", { pattern: "hit", path: "-" }, "Found 1 match\n\n./-/a\nLine 1: hit"],
    ["glob", { pattern: "#*#" }, "#b#"],
    ["grep", { pattern: "hit", include: "#*#" }, "Found 1 match\n\n#b#\nLine 1: hit"],
  ];
  for (const [name, args, expected] of cases) assert.equal(await text(name, args), expected);
});

test("no match is lost or garbled where the output arrives in pieces", async (t) => {
  // The first line alone takes over 300,000 bytes, more than a pipe usually delivers at once.
  // Pieces can therefore end within a line, and within one of the 3-byte characters.
  const content = `hit ${"茶".repeat(100_000)}\n${"hit 茶\n".repeat(3000)}`;
  const { text } = await searchIn(t, { "a.txt": content }, { grepMaxMatches: 4000, grepMaxLineBytes: 400_000 });
  const shown = await text("grep", { pattern: "hit" });
  // The line prefixes are removed and the final newline, which the tool's text lacks, is put back,
  // so the rest must equal the file. A plain comparison also spares a failing run a diff of two
  // huge texts.
  assert.ok(`${shown.replaceAll(/^Line \d+: /gm, "")}\n` === `Found 3001 matches\n\na.txt\n${content}`);
});

test("what can't be searched fails with a code", async (t) => {
  // The cap of 2000 bytes is far below what ripgrep writes for 100 matches, while the other calls
  // fail before they reach it.
  const { call, at } = await searchIn(t, { "a.txt": "hit\n".repeat(100) }, { rawOutputMaxBytes: 2000 });
  // A link to nowhere makes ripgrep exit with 2 and no findings, which is the case for
  // `SEARCH_FAILED`.
  symlinkSync("nowhere", at("gone"));
  const cases: [string, object, string, RegExp][] = [
    ["glob", { pattern: " " }, "INVALID_ARGS", /pattern must be/],
    ["grep", { pattern: "a", path: " " }, "INVALID_ARGS", /path must be/],
    ["grep", { pattern: "a", include: " " }, "INVALID_ARGS", /non-empty glob/],
    ["grep", { pattern: "a", include: "!*.log" }, "INVALID_ARGS", /positive glob/],
    ["grep", { pattern: "a", include: "}*.md,*.txt" }, "INVALID_ARGS", /one glob/],
    ["glob", { pattern: "{a" }, "SEARCH_INVALID_PATTERN", /^glob pattern rejected by ripgrep: .*unclosed/],
    ["grep", { pattern: "a", path: "gone" }, "SEARCH_FAILED", /^grep search failed \(exit 2\): .*gone/],
    ["grep", { pattern: "hit" }, "SEARCH_RAW_OUTPUT_OVERFLOW", /within the 2000-byte cap/],
  ];
  for (const [name, args, code, message] of cases) {
    const result = await call(name, args);
    assert.ok(result.isError, JSON.stringify(args));
    assert.equal(result.error.info.code, code);
    assert.match(result.error.message, message);
  }
  // In ripgrep's JSON a path comes as text or as bytes. One with neither must raise an error and
  // not pass as a match.
  assert.throws(() => parseMatches('{"type":"match","data":{"path":{}}}', 9), { code: "SEARCH_MALFORMED_OUTPUT" });
});

test("an unreadable directory doesn't cost the other hits", async (t) => {
  // A path that is too long to open stops root too, which permissions wouldn't.
  const deep = `${"d".repeat(200)}/`.repeat(12);
  // Each `deep` part has 12 × 201 = 2412 characters, so both trees can still be created by their
  // full paths. The file `x` is there to bring its directory into being.
  const { text, at } = await searchIn(t, { "a.txt": "hit", [`outer/${deep}x`]: "", [`inner/${deep}b.txt`]: "hit" });
  // Moving one tree into the other makes a path of over 4800 characters, beyond Linux's limit of
  // 4096, though neither name in the call is that long.
  renameSync(at("inner"), at(`outer/${deep}inner`));
  const [lines, paths] = [await text("grep", { pattern: "hit" }), await text("glob", { pattern: "*.txt" })];
  // Moved back before the assertions, so that a failed one doesn't leave a tree too deep to be
  // removed by path.
  renameSync(at(`outer/${deep}inner`), at("inner"));
  assert.match(lines, /^Found 1 match\n\na.txt\nLine 1: hit\n\n\(Some paths could not be searched: .*outer.*…\)$/);
  assert.match(paths, /^a.txt\n\n\(Some paths could not be searched: .*outer/);
});

test("the whole of a cut result is saved, unless a hook has replaced what the model sees", async (t) => {
  const { root, call, text, at, warnings } = await searchIn(
    t,
    { "a.txt": "hit 1\nhit 2\nhit 3\n" },
    { grepMaxMatches: 1 },
  );
  const args = { pattern: "hit" };
  assert.match(
    await text("grep", args),
    /^Found 1 of 3 matches\n\na.txt\nLine 1: hit 1\n\n\(The complete result could not/,
  );
  assert.match(warnings.join(), /no ctx.spillStore backend loaded; complete grep result not saved/);

  // The store lies outside the searched directory. Inside it, the saved text would itself contain
  // hits for later searches.
  await root.plugin(LocalSpillStore, { root: at("../spill") });
  const result = await call("grep", args);
  const [, saved = ""] = /Full grep result stored at: (\S+)\. /.exec(textOf(result)) ?? [];
  assert.equal(readFileSync(saved, "utf8"), "Found 3 matches\n\na.txt\nLine 1: hit 1\nLine 2: hit 2\nLine 3: hit 3");
  assert.deepEqual(root.tools.get("grep")?.presentResult?.(args, result), {
    card: "search",
    shape: "matches",
    files: [{ path: "a.txt", matches: [{ lineNumber: 1, line: "hit 1" }] }],
    truncated: true,
    total: 3,
  });

  // Without a replacement function the mock still calls the real method and merely counts,
  // starting from zero after the save above.
  const saveText = t.mock.method(LocalSpillStore.prototype, "saveText");
  root.on(
    "tools/post-execute",
    async () => ({ kind: "accept", content: [{ type: "text", text: "withheld" }] }) as const,
  );
  assert.deepEqual([await text("grep", args), saveText.mock.callCount()], ["withheld", 0]);
});

test("the view for clients keeps as many entries as fit, and one at least", () => {
  const paths = ["é", "bb", "ccc"];
  const two = { shape: "paths", truncated: true, total: 3, paths: ["é", "bb"] };
  // The limit is 64 bytes, exactly what the first two paths need. `capped` starts at 54 and
  // reaches 59, 64 and 70 with the three entries. At 63 the second no longer fits; at 1 not even
  // the first does, but it is kept. The `é` takes two bytes, so counting characters would go
  // wrong.
  const size = Buffer.byteLength(JSON.stringify(two));
  assert.deepEqual(pathsView(paths, 3, size), two);
  for (const maxBytes of [size - 1, 1]) assert.deepEqual(pathsView(paths, 3, maxBytes), { ...two, paths: ["é"] });
});
