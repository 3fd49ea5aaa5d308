/*
 * Checks textOfHtml against a table of small inputs, one named test for each row.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { textOfHtml } from "../src/index.ts";

/**
 * In the last row every div only adds a line break, and the blank lines are dropped, which leaves
 * "x".
 */
const CASES: [what: string, html: string, text: string][] = [
  ["blocks are lines", "<h1>A</h1><p>b\n  c<br>d</p>\n\n<ul><li>e<li>f</ul>", "A\nb c\nd\ne\nf"],
  ["inline markup splits no word", "re<b>fund</b> $<i>20</i>00", "refund $2000"],
  ["cells stay apart", "<table><tr><td>1<td>2<tr><td>3</table>", "1 2\n3"],
  ["references are decoded once", "&lt;b&gt;&nbsp;&#x4e2d;&amp;amp;", "<b> 中&amp;"],
  ["a script's content is no markup", "<script>if (a<b) x='<script><p>'</script>ok", "ok"],
  ["a skipped element ends at its own end tag", "a<nav>x<nav>y</nav>z</nav>b", "a\nb"],
  ["what isn't named stays", "<footer>f</footer><!-- no -->", "f"],
  ["a skipped void element holds nothing", '<img alt="a>b">text', "text"],
  ["preformatted lines stay lines", "<pre>a\nb</pre>c\nd", "a\nb\nc d"],
  ["deep nesting", `${"<div>".repeat(100_000)}x`, "x"],
];

for (const [what, html, text] of CASES) {
  // All rows share this list. It has no "footer", so that row keeps its text, and it names "img"
  // to show that a void element doesn't swallow what follows.
  test(`the text of HTML: ${what}`, () => assert.equal(textOfHtml(html, { skip: ["script", "nav", "img"] }), text));
}
