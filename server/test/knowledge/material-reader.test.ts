/*
 * Reads material through stubbed sources, so that only the reader's own work is tested: it turns a
 * page or an uploaded file into sections, each with a locator and text. A source that a test must
 * not touch returns undefined or fails the test.
 */
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { createMaterialReader } from "../../src/knowledge/imports/material-reader.ts";

const FILES = join(import.meta.dirname, "..", "attachments", "files");

test("the event loop turns while a large page is read", async (t) => {
  // The divs are never closed, so they nest 100,000 deep before the one heading that matters.
  const html = `<title>手册</title>${"<div>".repeat(100_000)}<h2>保修</h2>两年`;
  const reader = createMaterialReader({
    upload: async () => undefined,
    document: async () => undefined,
    fetch: async () => new Response(html, { headers: { "content-type": "text/html" } }),
  });
  let hasTurned = false;
  // This callback can't run while parsing holds the thread, so the flag stays false if the page is
  // read in one go.
  setImmediate(() => (hasTurned = true));
  const outcome = await reader.readUrl("https://shop.example/manual", { signal: t.signal });
  assert.ok(hasTurned);
  assert.ok(outcome.ok);
  assert.equal(outcome.material.title, "手册");
  assert.deepEqual(outcome.material.sections, [{ locator: ["保修"], text: "两年" }]);
});

test("an uploaded document is read by its headings, its pages or its slides", async (t) => {
  const reader = createMaterialReader({
    upload: async (ref) => ({ id: "1", name: ref, bytes: readFileSync(join(FILES, ref)) }),
    document: async () => undefined,
    fetch: () => assert.fail("nothing is fetched"),
  });
  const places = async (name: string) => {
    const outcome = await reader.readUpload(name, { signal: t.signal });
    // A failed read returns its message, so a mismatch shows the reason.
    return outcome.ok ? outcome.material.sections.map(({ locator }) => locator.join("/")) : outcome.message;
  };
  assert.deepEqual(await places("returns.docx"), ["Returns", "Shipping"]);
  assert.deepEqual(await places("invoice.pdf"), ["第 1 页"]);
  assert.deepEqual(await places("launch.pptx"), ["第 1 张", "第 2 张"]);
});
