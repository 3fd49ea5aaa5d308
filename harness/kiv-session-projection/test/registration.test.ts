/*
 * These tests follow a registration from its start to its release: who keeps a projection alive,
 * and what becomes of a registration that is refused. Plugins that share one definition hold it
 * together, while a second definition under the same key is an error. What was logged is read only
 * after a turn of the event loop, as a refusal that nobody awaits is reported later.
 */
import assert from "node:assert/strict";
import test from "node:test";
import type { Context } from "@quorvane-ai/trellon";
import { planCount, publish, start } from "./live-projections.ts";

/**
 * setImmediate fires after the promise callbacks that are already waiting, so a late report has
 * had its chance.
 */
const turn = (): Promise<unknown> => new Promise(setImmediate);

test("a projection stays until the last plugin that registered it has gone", async (t) => {
  const { root, projections } = await start(t);
  const session = await publish(root, "new");
  const definition = planCount("a");
  const [first, second] = ["first", "second"].map((name) =>
    root.plugin({
      name,
      inject: ["sessionProjections"],
      apply: (ctx: Context) => void ctx.sessionProjections.register(definition),
    }),
  );
  await first;
  await second;
  await first?.dispose();
  assert.deepEqual(projections.snapshot(session).values, { a: 0 });
  await second?.dispose();
  assert.deepEqual(projections.snapshot(session).values, {});

  const release = projections.register(planCount("a"));
  // Releasing twice must do no harm, and the key must be free again for another definition.
  await release();
  await release();
  projections.register(planCount("a"));
  assert.deepEqual(projections.snapshot(session).values, { a: 0 });
});

test("a refused registration fails for whoever waits for it, and is else logged once, while its plugin runs", async (t) => {
  const { root, projections, logged } = await start(t);
  projections.register(planCount("a"));
  const refusal = { code: "SESSION_PROJECTION_TAKEN", message: /"a" is already registered with another definition/ };
  // Every call of planCount makes a new definition, so even the same key and content count as
  // another one.
  await assert.rejects(async () => projections.register(planCount("a")), refusal);
  await turn();
  assert.deepEqual(logged, []);

  const release = projections.register(planCount("a"));
  await turn();
  await turn();
  assert.equal(logged.length, 1);
  await release();

  const guest = root.plugin({
    name: "guest",
    inject: ["sessionProjections"],
    // The registration is made only by the function that apply returns, so its refusal comes when
    // the guest is already going, and the log must stay at one line.
    apply: (ctx: Context) => () => void ctx.sessionProjections.register(planCount("a")),
  });
  await guest;
  await guest.dispose();
  await turn();
  assert.equal(logged.length, 1);
});
