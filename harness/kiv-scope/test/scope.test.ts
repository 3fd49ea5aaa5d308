/*
 * Checks the life of a scope: its key reaches the plugins started in it, each call to dispose
 * waits for the teardown, and the end of its owner ends it too.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { Context } from "@quorvane-ai/trellon";
import { createScope, scopeOf } from "../src/index.ts";

test("plugins in a scope carry its key, and both disposals end together, after the teardown", async () => {
  const root = new Context();
  const key = {};
  const scope = createScope(root, key);
  const log: string[] = [];
  await scope.ctx.plugin((ctx: Context) => {
    assert.equal(scopeOf(ctx), key);
    return async () => {
      // Gives way once, so that a disposal that didn't wait for the teardown could be logged
      // before it.
      await Promise.resolve();
      log.push("undone");
    };
  });
  assert.equal(scopeOf(root), undefined);

  await Promise.all([scope.dispose().then(() => log.push("first")), scope.dispose().then(() => log.push("second"))]);
  assert.deepEqual(log, ["undone", "first", "second"]);
  // The context takes no new effects once its scope is over.
  assert.throws(() => scope.ctx.effect(() => {}), { code: "INACTIVE_EFFECT" });
});

test("a scope ends with its owner", async () => {
  const root = new Context();
  const undone: string[] = [];
  const owner = root.plugin((ctx: Context) => {
    createScope(ctx, {}).ctx.effect(() => () => void undone.push("scope"));
  });
  await owner;
  await owner.dispose();
  assert.deepEqual(undone, ["scope"]);
});
