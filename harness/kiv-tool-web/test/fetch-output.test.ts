/*
 * Checks how a fetched page becomes the text that the model reads: what is left out of HTML, what
 * is too deep or too costly to convert, and how the text is cut to a cap. Some tests call the
 * converter directly, others go through the whole output with its header and footer. The pages are
 * built in memory, so nothing is fetched.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { WebFetchResult } from "@quorvane-ai/kiv-web";
import { htmlToMarkdown } from "../src/html-to-markdown.ts";
import { FETCH_OUTPUT_CHARS, fetchMetaFromValue, formatFetchOutput } from "../src/index.ts";

const OMITTED = "[HTML content omitted: unable to convert safely.]";

const page = (content: string, kind: "text" | "html" = "text"): WebFetchResult => ({
  url: "https://example.com/",
  statusCode: 200,
  body: { kind, content },
  truncated: false,
});

test("what a reader can't see doesn't reach the model", () => {
  const hidden = [
    "<script>no</script><style>no</style><noscript>no</noscript><svg><style>no</style></svg>",
    "<h2 hidden>no</h2>",
    '<p aria-hidden="TRUE">no</p>',
    '<div style="color: red; Display : NONE !important"><p>no</p></div>',
    '<a href="/no" style="visibility:collapse">no</a>',
  ];
  // The code holds a line of three backticks, so the fence around it needs four.
  const code = '<pre><code class="language-sh">ls *<span hidden>no</span>\n```</code></pre>';
  assert.equal(
    htmlToMarkdown(`<h1>Yes</h1>${hidden.join("")}<p style="display:block"><a href="/a">link</a></p>${code}`),
    "# Yes\n\n[link](/a)\n\n````sh\nls *\n```\n````",
  );
});

test("deep nesting is omitted, and what only looks deep is converted", () => {
  // Each markup nests deeper with every repetition, though some look closed: HTML ignores the
  // slash on a div, a span's end tag can't close a div inside it, and an end tag within a quoted
  // attribute is only text.
  for (const deep of ["<div>", "<div/>", "<span><div></span>", "<li><dd>", '<div title="></div>">']) {
    const text = formatFetchOutput(page(`${deep.repeat(600)}<div hidden><p>no`, "html"), FETCH_OUTPUT_CHARS);
    assert.ok(text.endsWith(OMITTED), deep);
  }
  const many = (markup: string): string => markup.repeat(300);
  // Nothing here nests: tags in a script or a comment are text, the slash does close an element
  // inside svg, and a new paragraph ends the one before.
  const flat = `<script>${many("<b>")}</script><!--${many("<b>")}--><svg>${many("<path/>")}</svg>${many("<p><br>")}x`;
  for (const html of [flat, many("<div><span>x</div>"), many("<p><font size=2>x")]) {
    assert.match(htmlToMarkdown(html), /x$/);
  }
});

test("a whole document is converted, whatever its tags and attributes are called", () => {
  const body = '<o:p @click="x">one</o:p> <a"b>two</a"b><ol start=3><li><img alt="A" src="/a"></ol>';
  const html = `<!doctype html><html><head><title>Tea</title></head><body hidden><p>${body}</body></html>`;
  assert.equal(htmlToMarkdown(html), "Tea\n\none two\n\n3.  ![A](/a)");
});

test("a small page can take neither all memory nor all time", () => {
  // Each paragraph opens anew all the formatting that the first one left open.
  const formatting = Array.from({ length: 200 }, (_, id) => `<b id=${id}>`).join("");
  // The ids make the 200 tags differ, so HTML reopens all of them in each of the 20 later
  // paragraphs: 4000 elements from little markup.
  assert.equal(htmlToMarkdown(`<p>${formatting}${"<p>x".repeat(20)}`), OMITTED);
  assert.equal(htmlToMarkdown(`<i>x${"\u00a0".repeat(FETCH_OUTPUT_CHARS)}x</i>`, 50), OMITTED);
  assert.equal(htmlToMarkdown("<i>x</i>"), "_x_");
});

test("the text never exceeds the cap, ends in the footer when cut, and splits no character", () => {
  const result = page("😀".repeat(200));
  const { length } = formatFetchOutput(result, FETCH_OUTPUT_CHARS);
  // An emoji takes two UTF-16 units, so of two neighbouring caps one would split a pair if the
  // text were cut blindly.
  for (const cap of [length, length - 1, length - 2, 100, 40]) {
    const text = formatFetchOutput(result, cap);
    assert.ok(text.length <= cap && text.isWellFormed() && text.startsWith("Fetched https"), `at ${cap}`);
    // At 40 the text is cut without a footer, and only the meta tells of it.
    assert.equal(text.includes("(Content truncated."), cap < length && cap >= 78);
    assert.equal(fetchMetaFromValue(result, cap).truncated, cap < length);
  }
  // The markup has 505 characters and the cap is 400, so the footer comes although only "x" is
  // left to show.
  assert.match(formatFetchOutput(page(`x<!--${"-".repeat(500)}`, "html"), 400), /x\n\n\(Content truncated/);
});
