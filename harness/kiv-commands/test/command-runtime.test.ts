/*
 * Runs commands through a started harness and judges them by what execute answers and by the
 * "command/done" events in the session's log. Each test calls start for a harness and an agent of
 * its own, then registers small handlers made by command. Covered are scopes and parsing, faulty
 * results, cancellation, and the order in which attachments are handled.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import { startHarness } from "@quorvane-ai/kiv-agent-loop/testing";
import { CommandDefinitionId } from "@quorvane-ai/kiv-brand";
import type { FileReference } from "@quorvane-ai/kiv-llm";
import type { Context } from "@quorvane-ai/trellon";
import { builtinCommandName, type CommandDefinition, type CommandResult, CommandRuntime } from "../src/index.ts";

/**
 * Accepts attachments, so that they get as far as the handler. The definitionId is the same
 * whatever the name.
 */
const command = (name: string, handler: CommandDefinition["handler"]): CommandDefinition => ({
  definitionId: CommandDefinitionId("test"),
  name,
  description: name,
  input: { hint: "", attachments: true },
  handler,
});

async function start(t: TestContext) {
  const harness = await startHarness(t, { prepare: (root) => root.plugin(CommandRuntime) });
  const agent = await harness.createAgent();
  // Reads the log afresh at each call, so a test can ask again after every execution.
  const outcomes = () =>
    agent.session.snapshotEvents().flatMap((event) => (event.type === "command/done" ? [event.data] : []));
  return { ...harness, agent, outcomes, commands: harness.root.commands };
}

test("an agent's own command hides the global one, for that agent alone", async (t) => {
  const { root, commands, agent, createAgent, warnings } = await start(t);
  let changes = 0;
  // This listener throws and stands first, so the count below also shows that a broken listener
  // doesn't stop the next one.
  root.on("commands/change", () => assert.fail("broken"));
  root.on("commands/change", () => (changes += 1));
  const echo = command("plan", ({ rawInput }) => ({ kind: "success", text: rawInput }));
  commands.register(echo);
  assert.throws(() => commands.register(echo), /command "plan" is already registered \(for a per-agent variant/);
  const own = command("plan", () => ({ kind: "success" }));
  // Registering through a plugin under agent.ctx puts the command in the agent's own scope, where
  // the global "plan" is no duplicate.
  await agent.ctx.plugin({ inject: ["commands"], apply: (ctx: Context) => void ctx.commands.register(own) });

  // The agent's own command returns no text while echo would, so the missing text tells which of
  // them ran.
  assert.deepEqual((await commands.execute(agent, "/plan x"))?.result, { kind: "success" });
  const other = await createAgent();
  // The space after the word, the line break and the trailing space all reach the handler.
  assert.deepEqual((await commands.execute(other, "/plan a\nb "))?.result, { kind: "success", text: " a\nb " });
  // In turn: no slash, a longer word that merely begins with "plan", a slash without a word, and a
  // slash that isn't at the start.
  for (const text of ["plan", "/planet", "/", "say /plan"])
    assert.equal(await commands.execute(agent, text), undefined);
  // One entry, because the hidden global command isn't listed. It is undefined, because the
  // definitionId "test" decides and not the name "plan".
  assert.deepEqual(commands.list(agent).map(builtinCommandName), [undefined]);
  // One change for echo and one for the agent's own command. The refused duplicate announced
  // nothing.
  assert.equal(changes, 2);
  assert.match(warnings.join(), /commands\/change listener threw: broken/);
});

test("a handler that breaks the rules fails, and the log says so", async (t) => {
  const { commands, agent, outcomes } = await start(t);
  const cases: [unknown, RegExp][] = [
    [undefined, /must return a CommandResult/],
    [{ kind: "success", text: 1 }, /success text must be a string/],
    [{ kind: "success", sourceEventSeq: -0 }, /non-negative safe integer/],
    [{ kind: "error", text: "   " }, /error text must be a non-empty string/],
    [{ kind: "warning" }, /unknown result kind "warning"/],
    [{ rejects: "plain" }, /non-Error value: plain/],
  ];
  for (const [value, message] of cases) {
    // Object(undefined) is an empty object, so the first case can be destructured too.
    const { rejects } = Object(value) as { rejects?: string };
    const remove = commands.register(
      command("x", () => (rejects ? Promise.reject(rejects) : (value as CommandResult))),
    );
    await assert.rejects(commands.execute(agent, "/x"), message);
    assert.match(outcomes().at(-1)?.text ?? "", message);
    // Frees the name "x", which the next case registers again in the same scope.
    await remove();
  }
});

test("a cancelled execution doesn't wait for its handler, whose late result changes nothing", async (t) => {
  const { commands, agent, outcomes } = await start(t);
  const control = new AbortController();
  const late = Promise.withResolvers<CommandResult>();
  commands.register(
    command("slow", () => {
      // Aborting from inside the handler makes sure that it is already running when the signal
      // fires.
      control.abort(new Error("enough"));
      return late.promise;
    }),
  );
  await assert.rejects(commands.execute(agent, "/slow", { signal: control.signal }), /enough/);
  late.resolve({ kind: "success" });
  // Lets the late result settle before the log is read, which must still hold one outcome.
  await late.promise;
  assert.deepEqual(
    outcomes().map(({ kind }) => kind),
    ["error"],
  );
});

test("attachments keep their order, and an unknown receipt stores no image", async (t) => {
  const { root, commands, agent } = await start(t);
  const calls: string[] = [];
  // Hands the images back as they came and notes how many were saved in one call.
  const saveImages = (images: { name: string }[]) => (calls.push(`${images.length} images`), images);
  root.provide("attachments", { saveImages } as never);
  commands.registerFileReceiptResolver((_, name) => {
    calls.push(name);
    return name === "A" ? ({ name } as FileReference) : undefined;
  });
  commands.register(
    command("x", ({ attachments }) => ({ kind: "success", text: attachments.map((b) => b.attachment.name).join() })),
  );
  const file = (receiptId: string) => ({ type: "file", receiptId }) as const;
  const image = (name: string) => ({ type: "image", mediaType: "image/png", data: "AAAA", name }) as const;

  const execution = await commands.execute(agent, "/x", {
    attachments: [file("A"), image("1"), file("A"), image("2")],
  });
  assert.equal(execution?.result.text, "A,1,A,2");
  const refused = commands.execute(agent, "/x", { attachments: [image("3"), file("B")] });
  await assert.rejects(refused, { code: "ATTACHMENT_NOT_FOUND" });
  // Receipt "A" was submitted twice but looked up once, and both images were saved together.
  // Nothing follows "B", so image "3" was not saved.
  assert.deepEqual(calls, ["A", "2 images", "B"]);
});
