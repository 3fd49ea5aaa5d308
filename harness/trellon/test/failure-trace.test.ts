/*
 * Fails a plugin at four moments of its life and checks the stack that gets logged: the frames of
 * the failing code come first, then a line naming the plugin, then the frames of the place that
 * registered it. The table supplies the bodies, and one shared helper applies them, so its name
 * stands for the registering code in the patterns.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { Context, type EffectResult } from "@quorvane-ai/trellon";

function failingStep(): never {
  throw new Error("broken");
}

const bodies: [name: string, body: () => EffectResult][] = [
  ["at once", () => failingStep()],
  [
    "after a while",
    async () => {
      await sleep(1);
      failingStep();
    },
  ],
  [
    "in a later value",
    async function* () {
      yield () => {};
      await sleep(1);
      failingStep();
    },
  ],
  ["when it is undone", () => () => failingStep()],
];

for (const [name, body] of bodies) {
  test(`the trace of a plugin that fails ${name} shows its own code, then where it was applied`, async () => {
    const root = new Context();
    const traces: string[] = [];
    const record = (...logged: unknown[]): unknown => traces.push((logged.at(-1) as Error).stack ?? "");
    root.logger = { ...root.logger, error: record };
    const fiber = applyForTest(root, body);
    // The body that fails when undone starts well, so its error only comes with the disposal
    // below; the others reject here, which is swallowed because the logged trace is what counts.
    await fiber.await().catch(() => undefined);
    await fiber.dispose();
    assert.equal(traces.length, 1);
    assert.match(
      traces[0] ?? "",
      /^Error: broken\n +at failingStep .*\n(.*\n)*? +in plugin failing, registered\n +at applyForTest /,
    );
    assert.doesNotMatch(traces[0] ?? "", /trellon\/src/);
  });
}

test("a failure that isn't an error becomes one", async () => {
  const root = new Context();
  root.logger = { ...root.logger, error: () => {} };
  // oxlint-disable-next-line no-throw-literal -- that is the case
  const fiber = applyForTest(root, () => {
    throw "just text";
  });
  await assert.rejects(fiber.await(), (error: Error) =>
    /^Error: just text\n.*, registered\n +at applyForTest /.test(error.stack ?? ""),
  );
});

/**
 * Both patterns look for this function's name in the stack, so renaming or inlining it breaks the
 * tests.
 */
function applyForTest(root: Context, body: () => EffectResult): ReturnType<Context["plugin"]> {
  return root.plugin({ name: "failing", apply: body });
}
