import assert from "node:assert/strict";
import { test } from "node:test";
import { createMaterialReader } from "../../src/knowledge/imports/material-reader.ts";

test("the event loop turns while a large page is read", async (t) => {
  const html = `<title>手册</title>${"<div>".repeat(100_000)}<h2>保修</h2>两年`;
  const reader = createMaterialReader({
    upload: async () => undefined,
    document: async () => undefined,
    fetch: async () => new Response(html, { headers: { "content-type": "text/html" } }),
  });
  let hasTurned = false;
  setImmediate(() => (hasTurned = true));
  const outcome = await reader.readUrl("https://shop.example/manual", { signal: t.signal });
  assert.ok(hasTurned);
  assert.ok(outcome.ok);
  assert.equal(outcome.material.title, "手册");
  assert.deepEqual(outcome.material.sections, [{ locator: ["保修"], text: "两年" }]);
});
