import assert from "node:assert/strict";
import { test } from "node:test";
import { CompressionLimiter } from "../src/compression-limiter.ts";
import { SharedRequest } from "../src/shared-request.ts";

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

test("shared work ends when the last of those who wait gives up, and not before", async () => {
  let signal: AbortSignal | undefined;
  const request = new SharedRequest(
    (shared) =>
      new Promise<never>((_, reject) => (signal = shared).addEventListener("abort", () => reject(shared.reason))),
  );
  const [first, second] = [new AbortController(), new AbortController()];
  const waits = [request.wait(first.signal), request.wait(second.signal)];
  first.abort("first");
  await assert.rejects(
    async () => waits[0],
    (reason) => reason === "first",
  );
  assert.equal(signal?.aborted, false);
  second.abort("second");
  await assert.rejects(
    async () => waits[1],
    (reason) => reason === "second",
  );
  assert.equal(signal?.reason, "second");
});
