/*
 * Runs the controller inside a real agent loop with scripted answers, and judges it by the
 * requests that the model would get. `turn` reports whether the section was in the prompt and what
 * the last message was, and `switches` counts the mode events in the log.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import { requestTexts, say, startHarness, story } from "@quorvane-ai/kiv-agent-loop/testing";
import { resolveConfig } from "../src/config.ts";
import { PlanModeController } from "../src/index.ts";

async function start(t: TestContext) {
  const harness = await startHarness(t, {
    script: Array.from({ length: 5 }, () => ({ text: "Done" })),
    // The braces must reach the prompt unchanged, as the section isn't interpolated.
    prepare: (root) => root.plugin(PlanModeController, { section: "Only {{plan}}." }),
  });
  const agent = await harness.createAgent();
  /** Runs a turn. Answers whether the latest request holds the section, and its last message. */
  const turn = async (): Promise<[boolean, string | undefined]> => {
    agent.followup(say("Go"));
    await agent.whenIdle();
    const texts = requestTexts(harness.adapter, harness.adapter.requests.length - 1);
    return [texts[0]?.includes("Only {{plan}}.") ?? false, texts.at(-1)];
  };
  const switches = (): number => story(agent.session).filter((type) => type === "plan/mode").length;
  return { ...harness, session: agent.session, turn, switches };
}

test("a switch changes the prompt, and is announced to a model that has worked in the other mode", async (t) => {
  const { root, session, turn, switches } = await start(t);
  // The first switch is silent because no request came before it. The fourth repeats the current
  // mode, so it has nothing to announce, and the fifth is silenced by `narrate`.
  for (const [active, narrate, last] of [
    [true, true, "Go"],
    [false, true, "The user switched this session back to the default mode."],
    [true, true, "The user switched this session to plan mode."],
    [true, true, "Go"],
    [false, false, "Go"],
  ] as const) {
    root.planMode.set(session, active, { narrate });
    assert.deepEqual(await turn(), [active, `user: ${last}`]);
  }
  // Five calls but four events: setting the mode that is already logged writes nothing.
  assert.equal(switches(), 4);
});

test("a switch stays pending through a rejected step and a failed append", async (t) => {
  const { root, session, turn, switches, warnings } = await start(t);
  root.planMode.set(session, true);
  const stop = root.on("agent/pre-step", async () => ({ kind: "reject" as const }));
  await turn();
  await stop();
  // Bound before the mock replaces it, so that other events still reach the log.
  const append = session.append.bind(session) as (...args: unknown[]) => never;
  const failing = t.mock.method(session, "append", (...args: unknown[]) =>
    args[0] === "plan/mode" ? assert.fail("no room") : append(...args),
  );
  // The turn goes on in the default mode despite the failure. The model has now worked in that
  // mode, which is why the later switch is announced.
  assert.deepEqual(await turn(), [false, "user: Go"]);
  assert.match(warnings.join(), /failed to append selected plan mode at step start: .*no room/s);
  assert.deepEqual([switches(), root.planMode.isActive(session)], [0, true]);
  failing.mock.restore();
  assert.deepEqual(await turn(), [true, "user: The user switched this session to plan mode."]);
});

test("the configuration is one section and nothing else", () => {
  assert.throws(() => resolveConfig(undefined), /needs a string `section`/);
  assert.throws(() => resolveConfig({ section: " " }), /needs a non-empty `section`/);
  assert.throws(() => resolveConfig({ section: "x", a: 1, b: 2 }), /unknown key\(s\) a, b — /);
});
