/*
 * Skills are registered in a real SkillRegistry, and the tests observe which skill messages each
 * turn adds to the session. The start helper returns add, which registers a skill, and turn, which
 * sends a message, waits for the agent and returns the sources of those messages. The first test
 * follows the catalog through publishing, compaction and removal; the second checks who may use
 * which skill. Turns depend on earlier ones, because the session remembers its catalogs.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import { say, startHarness, textOf } from "@quorvane-ai/kiv-agent-loop/testing";
import { ToolCallId } from "@quorvane-ai/kiv-brand";
import type { UserMessage } from "@quorvane-ai/kiv-llm";
import { SkillRegistry } from "@quorvane-ai/kiv-skill";
import * as toolSkill from "../src/index.ts";

async function start(t: TestContext) {
  const { root, createAgent } = await startHarness(t, { script: Array.from({ length: 8 }, () => ({ text: "Yes." })) });
  root.provide("workingDirectory", { get: () => "/", ensure: async () => "/" });
  await root.plugin(SkillRegistry);
  await root.plugin(toolSkill);
  const add = (name: string, modelInvocable = true, userInvocable = true) =>
    root.skills.register({
      name,
      description: name,
      content: name,
      source: "test",
      invocation: { modelInvocable, userInvocable },
    });
  const agent = await createAgent();
  /** The sources of the skill messages that a turn adds. */
  const turn = async (message: UserMessage = say("Go.")) => {
    // Taking the position before the message is sent limits the result to this turn.
    const { seq } = agent.session;
    agent.followup(message);
    await agent.whenIdle();
    const sources = agent.session
      .snapshotEvents(seq)
      .flatMap((event) => (event.type === "user/message" ? event.data.source : []));
    return sources.filter(({ kind }) => kind.startsWith("skill-"));
  };
  return { root, agent, add, turn };
}

test("the catalog is published when the model sees another one, or none", async (t) => {
  const { root, agent, add, turn } = await start(t);
  const catalog = (...names: string[]) => [
    { kind: "skill-catalog", entries: names.map((name) => ({ name, description: name })) },
  ];
  add("for-people", false);
  // The one skill is closed to models, so the catalog is empty, and with none published before
  // nothing is sent.
  assert.deepEqual(await turn(), []);
  const remove = add("a");
  assert.deepEqual(await turn(), catalog("a"));
  assert.deepEqual(await turn(), []);

  const { session } = agent;
  const published = session
    .snapshotEvents()
    .find((event) => event.type === "user/message" && event.data.source.kind === "skill-catalog");
  assert.ok(published);
  const { seq } = published;
  // The summary takes the catalog's place on the surface while the event stays in the log. The
  // catalog thus counts as published but no longer visible.
  session.append("user/message", say("A summary.", "summary"), {
    surfaceOp: { startSeq: seq, endSeq: seq },
    sourceEventSeqs: [seq],
  });
  const restore = (entering: readonly UserMessage[]) =>
    root.waterfall("compaction/restore-context", { agent, entering, signal: t.signal }, async () => []);
  const restored = await restore([]);
  assert.deepEqual(
    restored.map(({ source }) => source),
    catalog("a"),
  );
  assert.deepEqual(await restore(restored), []);
  // restore merely returned the message without adding it to the session, so the next turn still
  // has to publish it.
  assert.deepEqual(await turn(), catalog("a"));
  await remove();
  // The last skill is gone, but a catalog was published earlier, so an empty one follows to
  // replace it.
  assert.deepEqual(await turn(), catalog());
});

test("people and models get only the skills that are theirs", async (t) => {
  const { root, agent, add, turn } = await start(t);
  add("for-people", false);
  add("for-models", true, false);
  // This skill exists so that a wrong match in "/usr/bin" or "a/usr" would show up as an
  // invocation.
  add("usr");
  // This turn gets the catalog out of the way; later turns then show invocations alone.
  await turn();
  const invoked = async (message: UserMessage) => (await turn(message)).map(({ name }) => name);
  // "/for-people" occurs twice, once before a full stop, and is still loaded once. "/for-models"
  // is closed to users and "/none" is not registered.
  assert.deepEqual(await invoked(say("/for-people /for-models /none /usr/bin a/usr and /for-people.")), ["for-people"]);
  // The same text from a source other than the user calls up nothing.
  assert.deepEqual(await invoked(say("/for-people", "notice")), []);

  const cases = {
    "for-models": /<skill_content name="for-models">/,
    "for-people": /not available for model/,
    none: /unknown/,
    "../x": /invalid skill name/,
  };
  for (const [name, expected] of Object.entries(cases)) {
    const calls = [
      { type: "tool-call", id: ToolCallId("c"), name: "skill", arguments: JSON.stringify({ name }) } as const,
    ];
    // Errors thrown by the tool come back as result text, so failures and the one success are
    // matched in the same way.
    const { results } = await root.tools.execute({ calls, agent, signal: t.signal });
    assert.match(textOf(results[0]?.result.content ?? []), expected);
  }
});
