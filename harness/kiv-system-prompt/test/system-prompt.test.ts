/*
 * Runs the `SystemPrompt` service inside a real `Context` and checks what `assemble` returns: the
 * system text, the runtime context and the tools. Each test gets its service from `start`,
 * registers sections, variables, contexts or a tool provider, and compares the assembled result.
 * Several then withdraw a registration or dispose its owner and assemble again, since a
 * contribution must last exactly as long as whoever made it. The last test covers a configuration
 * that keeps the service from starting at all.
 */
import assert from "node:assert/strict";
import test, { type TestContext } from "node:test";
import { createScope } from "@quorvane-ai/kiv-scope";
import type { Resolved } from "@quorvane-ai/plaxen";
import { Context } from "@quorvane-ai/trellon";
import { PERSONA_PREFIX_SECTION, SystemPrompt, TOOL_ORDER_REST } from "../src/index.ts";

type Config = Partial<Resolved<typeof SystemPrompt.Config>>;

const identity = "You are an AI agent powered by Quorvane Harness.";

async function start(t: TestContext, config?: Config): Promise<{ root: Context; prompt: SystemPrompt }> {
  const root = new Context();
  t.after(() => root.fiber.dispose());
  await root.plugin(SystemPrompt, config);
  return { root, prompt: root.systemPrompt };
}

test("sections follow their order, however they came, and empty ones leave no trace", async (t) => {
  const { prompt } = await start(t, { personaPrefix: "Be kind.", personaSuffix: "Be brief." });
  const order = prompt.getSectionOrder("MCP_SERVERS");
  // This section shares its order with the next one and is registered first, yet `mcp:a` comes out
  // before it: equal orders fall back to the name. With `interpolate: false` its braces stay as
  // they are.
  prompt.section({ name: "mcp:b", order, text: "{{ as it is }}", interpolate: false });
  // Without a scope this text is empty, and the expected string has no doubled blank line where it
  // would have stood.
  prompt.section({ name: "mcp:a", order, text: ({ scope }) => (scope ? "for an agent" : "") });
  prompt.section({ name: "tool:x", order: prompt.getSectionOrder("TOOL_PTY_PANEL"), text: "In {{place}}." });
  prompt.variable({ name: "place", value: () => "Rome" });

  const system = ["Be kind.", "In Rome.", "{{ as it is }}", "Be brief."];
  assert.equal(prompt.assemble({}).system, [identity, ...system].join("\n\n"));
  system.splice(2, 0, "for an agent");
  assert.equal(prompt.assemble({ scope: {} }).system, [identity, ...system].join("\n\n"));
  assert.equal((await start(t, { includeHarnessIdentity: false })).prompt.assemble({}).system, "");
});

test("an agent's own section takes the place of everybody's, for as long as its plugin lives", async (t) => {
  const { root, prompt } = await start(t, { includeHarnessIdentity: false, personaPrefix: "everybody's" });
  const [preset, agent] = [{}, {}];
  // The agent's scope has the preset's as its parent, so what is registered for the preset also
  // reaches the agent unless the agent has a section of the same name.
  const scopes = { preset: createScope(root, preset), agent: createScope(root, agent, { parent: preset }) };
  const order = prompt.getSectionOrder("DEPLOYMENT_PERSONA_PREFIX");
  const setPersona = (scope: "preset" | "agent", text: string) =>
    scopes[scope].ctx.get("systemPrompt")?.section({ name: PERSONA_PREFIX_SECTION, order, text });
  const personas = (): string[] =>
    [{}, { scope: preset }, { scope: agent }].map((view) => prompt.assemble(view).system);

  // Two sections of one name in one scope: the newer one wins, and withdrawing it brings the older
  // one back.
  setPersona("agent", "the agent's");
  const withdraw = setPersona("agent", "the agent's newer");
  setPersona("preset", "the preset's");
  assert.deepEqual(personas(), ["everybody's", "the preset's", "the agent's newer"]);
  await withdraw?.();
  assert.deepEqual(personas(), ["everybody's", "the preset's", "the agent's"]);
  // With the agent's scope gone, its view falls back to the nearest section left, that of the
  // preset, not to everybody's.
  await scopes.agent.dispose();
  assert.deepEqual(personas(), ["everybody's", "the preset's", "the preset's"]);
});

test("the runtime context stands apart and can be left out", async (t) => {
  const { root, prompt } = await start(t);
  const order = prompt.getContextOrder("SUBAGENT_DELEGATION");
  prompt.context({ name: "subagent:delegation", order, text: "You were asked by another agent." });
  prompt.context({ name: "place", order: order + 1, text: "You are at home." });
  const context = "You were asked by another agent.\n\nYou are at home.";
  assert.deepEqual(prompt.assemble({}), { system: identity, runtimeContext: context, tools: [] });

  // The suppression belongs to this plugin's context, so disposing the plugin brings the runtime
  // context back.
  const quiet = root.plugin({
    name: "quiet",
    inject: ["systemPrompt"],
    apply: (ctx) => void ctx.systemPrompt.suppressRuntimeContext(),
  });
  await quiet;
  assert.equal(prompt.assemble({}).runtimeContext, "");
  await quiet.dispose();
  assert.equal(prompt.assemble({}).runtimeContext, context);

  const other = (await start(t, { includeRuntimeContext: false })).prompt;
  // No variable `nowhere` is registered, so with the runtime context turned off neither this text
  // nor an error about it may come up.
  other.context({ name: "place", order, text: "{{nowhere}}" });
  assert.equal(other.assemble({}).runtimeContext, "");
});

test("tools come from the one provider, in the configured order", async (t) => {
  // `hidden` is a known name but not among the tools provided, so it may be listed and simply
  // yields nothing.
  const { prompt } = await start(t, { toolOrder: ["read", TOOL_ORDER_REST, "hidden"] });
  const tool = (name: string) => ({ name, description: "", parameters: {} });
  const scope = {};
  const withdraw = prompt.tools((view) => {
    assert.equal(view.scope, scope);
    return { tools: [tool("edit"), tool("read"), tool("bash")], knownNames: new Set(["hidden", "read"]) };
  });
  const { tools } = prompt.assemble({ scope });
  assert.deepEqual(
    tools.map(({ name }) => name),
    ["read", "bash", "edit"],
  );
  // There can be one provider at a time; a second is refused while the first is registered.
  assert.throws(() => prompt.tools(() => ({ tools: [] })), { code: "TOOL_PROVIDER_TAKEN" });
  // Without a provider no name is known, so both listed names are reported. The rest entry is
  // exempt.
  await withdraw();
  assert.throws(() => prompt.assemble({ scope }), /unregistered tools "read", "hidden"; known tools: \(none\)/);
});

test("the service doesn't start with a tool order that is none", async () => {
  const root = new Context();
  root.logger = { ...root.logger, error: () => undefined };
  // The order lacks the rest entry, and the failure comes when the plugin starts, before anything
  // is assembled.
  await assert.rejects(async () => root.plugin(SystemPrompt, { toolOrder: ["read"] }), { code: "INVALID_TOOL_ORDER" });
});
