/*
 * Runs timers on a mocked clock, some owned by a guest plugin and one by the root, and checks
 * which callbacks survive the guest's disposal.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Context } from "@quorvane-ai/trellon";
import { TimerService } from "@quorvane-ai/trellon-plugin-timer";

test("timers end with the plugin that started them", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout", "setInterval"] });
  const root = new Context();
  await root.plugin(TimerService);
  const calls: string[] = [];
  const guest = root.plugin({
    name: "guest",
    inject: ["timer"],
    apply(ctx) {
      ctx.timer.setTimeout(() => calls.push("once"), 10);
      ctx.timer.setInterval(() => calls.push("again"), 20);
      void ctx.timer.setTimeout(() => calls.push("called off"), 10)();
      ctx.timer.setTimeout(() => calls.push("late"), 100);
    },
  });
  await guest;
  root.timer.setTimeout(() => calls.push("own"), 100);
  // Node would turn a delay above 2 ** 31 - 1 into 1 ms.
  assert.throws(() => root.timer.setTimeout(() => calls.push("at once"), 2 ** 31), /delay/);
  t.mock.timers.tick(40);
  assert.deepEqual(calls, ["once", "again", "again"]);
  await guest.dispose();
  // The clock goes from 40 to 140, past both timers due at 100, but "late" ended with the guest.
  t.mock.timers.tick(100);
  assert.deepEqual(calls, ["once", "again", "again", "own"]);
});
