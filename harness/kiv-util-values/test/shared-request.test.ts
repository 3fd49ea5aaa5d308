/*
 * Checks that two waits on one SharedRequest give up separately: each rejects with its own reason,
 * and the shared work is aborted with the reason of the last.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { SharedRequest } from "@quorvane-ai/kiv-util-values";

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
  // The second wait still needs the work, so its signal must be open.
  assert.equal(signal?.aborted, false);
  second.abort("second");
  await assert.rejects(
    async () => waits[1],
    (reason) => reason === "second",
  );
  assert.equal(signal?.reason, "second");
});
