/*
 * Checks which tools an agent can reach and what the model is told of them, depending on scope,
 * filter, condition and executor. Tools are registered at the root, in a preset's scope or in the
 * agent's own, and a lookup starts at the agent and goes outwards. Several tests compare two views
 * that have to agree: what a call really runs, and what the assembled system prompt declares.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { nativeToolExecutor, type ToolDefinition, type ToolFilter } from "../src/index.ts";
import { startTools, textOf, textTool } from "./live-tools.ts";

test("the nearest tool of a name wins, and leaves with its plugin", async (t) => {
  const { tools, run, createAgent } = await startTools(t);
  const agent = createAgent();
  const read = (from: string): ToolDefinition => textTool("read", () => from);
  tools.register(read("everybody's"));
  const withdraw = agent.ctx.tools.register(read("the agent's"));
  // One name can be taken once in each scope. The agent's "read" beside the root's is fine, a
  // second one in either place is not.
  assert.throws(
    () => agent.ctx.tools.register(read("second")),
    /^Error: tool "read" is already registered in this scope$/,
  );
  assert.throws(() => tools.register(read("second")), /already registered \(for a per-agent variant, register through/);

  assert.equal(textOf(await run("read", {}, { agent })), "the agent's");
  assert.equal(textOf(await run("read", {}, { agent: createAgent() })), "everybody's");
  await withdraw();
  assert.equal(textOf(await run("read", {}, { agent })), "everybody's");
});

test("a restricted agent reaches no tool from outside that its filter keeps out", async (t) => {
  const { root, tools, run, createAgent, openScope } = await startTools(t);
  const preset = {};
  const presetCtx = openScope(preset);
  const ran: string[] = [];
  const tool = (name: string): ToolDefinition => textTool(name, () => (ran.push(name), "ran"));
  for (const name of ["read", "bash"]) tools.register(tool(name));
  for (const name of ["glob", "preset_bash"]) presetCtx.tools.register(tool(name));

  // Each case names the tools from outside that stay within reach. A denial beats a permission:
  // allowing "read" and "bash" while denying "bash" leaves only "read".
  const cases: [ToolFilter, string[]][] = [
    [{ allow: ["read"] }, ["read"]],
    [{ allow: ["glob"] }, ["glob"]],
    [{ deny: ["bash", "preset_bash"] }, ["read", "glob"]],
    [{ allow: ["read", "bash"], deny: ["bash"] }, ["read"]],
  ];
  for (const [filter, expected] of cases) {
    const agent = createAgent(preset);
    agent.ctx.tools.restrict(filter);
    // Registered in the agent's own scope, so no filter touches it, not even an allow list that
    // doesn't name it.
    agent.ctx.tools.register(tool("own"));
    ran.length = 0;
    for (const name of ["read", "bash", "glob", "preset_bash", "own"]) {
      const result = await run(name, {}, { agent });
      // A tool that is kept out looks to the caller just like one that doesn't exist.
      if (result.isError) assert.equal(result.error.info.code, "UNKNOWN_TOOL");
    }
    assert.deepEqual(ran, [...expected, "own"]);
    const declared = root.systemPrompt.assemble({ scope: agent }).tools.map(({ name }) => name);
    // Declarations come sorted by name, whereas `ran` follows the order of the calls: "read",
    // "glob", "own" is declared as "glob", "own", "read".
    assert.deepEqual(declared, [...expected, "own"].sort());
  }
  for (const restrict of [() => tools.restrict({ allow: [] }), () => presetCtx.tools.restrict({})]) {
    assert.throws(restrict, TypeError);
  }
});

test("what can't be a tool is refused, and leaves nothing behind", async (t) => {
  const { tools } = await startTools(t);
  const output = { schema: { type: "string" }, render: () => [] };
  const cases: [Partial<Record<keyof ToolDefinition, unknown>>, RegExp][] = [
    [{ output: undefined }, /^TypeError: tool "x" must declare output \{ schema, render, presentationMeta\? \}$/],
    [{ output: { ...output, presentationMeta: "x" } }, /must declare output/],
    [
      { output: { ...output, schema: { type: "text" } } },
      /^JsonSchemaError: unsupported JSON schema: schema\.type "text"/,
    ],
    ...[0, -1, Infinity, Number.NaN].map((timeoutMs): [object, RegExp] => [
      { timeoutMs },
      /^TypeError: tool "x" timeoutMs must be a positive finite number$/,
    ]),
    [{ name: "run_code" }, /"run_code" is reserved for the PTC mode presentation transport/],
  ];
  for (const [members, message] of cases) {
    // The case's members are spread over a valid tool, so each refusal is due to that one change;
    // `output: undefined` takes the valid output away.
    assert.throws(() => tools.register({ ...textTool("x", () => ""), ...members } as ToolDefinition), message);
  }
  // No refused tool may have been entered before its check failed.
  assert.deepEqual(tools.schemas(), []);
});

test("a tool with a condition is there only in the steps for which the condition holds", async (t) => {
  const { root, tools, run, createAgent } = await startTools(t);
  const agent = createAgent();
  let isReady = false;
  tools.register(
    textTool("deploy", () => "deployed", { deferLoading: true }),
    { when: async () => isReady },
  );
  const declared = async (): Promise<unknown> =>
    root.systemPrompt.assemble({ scope: agent, toolSet: await tools.toolSetOf(agent) }).tools;

  assert.deepEqual(await declared(), []);
  // Taken while the condition doesn't hold. A tool set is settled once, so the call that brings it
  // along fails although `isReady` has changed by then.
  const before = await tools.toolSetOf(agent);
  isReady = true;
  assert.equal((await run("deploy", {}, { agent, toolSet: before })).isError, true);
  // Without a given set the condition is asked anew, and now it holds.
  assert.equal(textOf(await run("deploy", {}, { agent })), "deployed");
  const expected = { name: "deploy", description: "deploy", parameters: { type: "object" }, deferLoading: true };
  assert.deepEqual(await declared(), [expected]);

  const failing = (): never => {
    throw new Error("no answer");
  };
  tools.register(
    textTool("release", () => ""),
    { when: failing },
  );
  // A condition that fails isn't taken for "no": the whole set is refused, and the message names
  // the tool.
  await assert.rejects(tools.toolSetOf(agent), { code: "TOOL_ACTIVATION_FAILED", message: /"release"/ });
});

test("a scope keeps to its own executor, also when that is gone", async (t) => {
  const { root, tools, createAgent } = await startTools(t);
  const agent = createAgent();
  tools.register(textTool("read", () => ""));
  // Declares no tools to the model and lists them in a section of the prompt instead, which makes
  // its effect easy to tell from the default.
  const executor = {
    describe: () => ({ tools: [] }),
    sections: [
      {
        name: "sdk",
        order: 1,
        text: (all: readonly ToolDefinition[]) => `SDK: ${all.map(({ name }) => name).join(", ")}`,
      },
    ],
  };
  const withdraw = agent.ctx.tools.setExecutor(executor);
  assert.throws(() => agent.ctx.tools.setExecutor(executor), /Only one tool executor may be registered in each scope/);
  const own = root.systemPrompt.assemble({ scope: agent });
  assert.deepEqual([own.tools, own.system.includes("SDK: read")], [[], true]);
  // The executor belongs to the agent's scope, so a prompt without that scope shows no trace of
  // it.
  assert.doesNotMatch(root.systemPrompt.assemble({}).system, /SDK/);

  await withdraw();
  // Once its executor is withdrawn, the scope doesn't fall back to the one outside. Assembling
  // fails until another is set, here the native one, which declares "read" as a tool again.
  assert.throws(() => root.systemPrompt.assemble({ scope: agent }), { code: "TOOL_EXECUTOR_UNAVAILABLE" });
  agent.ctx.tools.setExecutor(nativeToolExecutor);
  const { tools: declared, system } = root.systemPrompt.assemble({ scope: agent });
  assert.deepEqual([declared.length, system.includes("SDK")], [1, false]);
});
