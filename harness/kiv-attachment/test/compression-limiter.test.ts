import assert from "node:assert/strict";
import { test } from "node:test";
import { CompressionLimiter } from "../src/compression-limiter.ts";

test("tasks start in order, so many at once, and a failure frees its place", async () => {
  const limiter = new CompressionLimiter(2);
  const started: number[] = [];
  const gates = [0, 1, 2, 3].map(() => Promise.withResolvers<void>());
  const runs = gates.map((gate, index) =>
    limiter.run(async () => {
      started.push(index);
      await gate.promise;
    }),
  );
  assert.deepEqual(started, [], "never inside the caller's own call");
  await Promise.resolve();
  await Promise.resolve();
  assert.deepEqual(started, [0, 1]);
  gates[1]?.reject(new Error("broken"));
  await assert.rejects(async () => runs[1], { code: "ATTACHMENT_WRITE_FAILED" });
  assert.deepEqual(started, [0, 1, 2]);
  for (const gate of gates) gate.resolve();
  await Promise.all([runs[0], runs[2], runs[3]]);
  assert.deepEqual(started, [0, 1, 2, 3]);
});
