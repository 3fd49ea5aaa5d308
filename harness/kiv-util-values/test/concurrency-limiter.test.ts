/*
 * Puts two failing tasks through a limiter with one slot and checks, by a shared log, that the
 * second starts once the first has failed.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ConcurrencyLimiter } from "../src/index.ts";

test("the limiter starts a waiting task when another has failed", async () => {
  const limiter = new ConcurrencyLimiter(1);
  const steps: string[] = [];
  const task = (name: string) => async () => {
    steps.push(`${name} starts`);
    await Promise.resolve();
    steps.push(`${name} fails`);
    throw new Error(name);
  };
  const tasks = [limiter.run(task("a")), limiter.run(task("b"))];
  // The expected log has no task starting before this entry.
  steps.push("queued");
  await Promise.allSettled(tasks);
  assert.deepEqual(steps, ["queued", "a starts", "a fails", "b starts", "b fails"]);
});
