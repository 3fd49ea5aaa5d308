/*
 * Checks which system messages and tool declarations a request carries when the prompt or the
 * tools change between turns. The tests change a variable that a prompt callback reads, or
 * register a tool, then send a prompt and look at the request that reached the scripted adapter.
 * With "in-history" a model is told of a change within the conversation; without it, a changed
 * prompt is rewritten at the start. The table for planTools needs no harness and calls the
 * function directly.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createMessage, type ModelMessage, type ToolDeclaration } from "@quorvane-ai/kiv-llm";
import { planTools } from "../src/tool-changes.ts";
import { addTool, requestTexts, say, startHarness, story, textOf } from "./harness.ts";

// Each row ends with two views of the second turn: the request as the model got it, and the
// conversation in the session afterwards, which therefore also has the answer "2".
for (const [what, systemPromptUpdate, second, surface] of [
  [
    "rewritten for a model that reads it at the start",
    undefined,
    ["system: second", "user: Hi", "assistant: 1", "user: Hi"],
    ["second", "Hi", "1", "Hi", "2"],
  ],
  [
    "continued for a model that follows changes",
    "in-history",
    ["system: first", "system: sunny", "user: Hi", "assistant: 1", "system: second", "user: Hi"],
    ["first", "sunny", "Hi", "1", "second", "Hi", "2"],
  ],
] as const) {
  test(`a changed system prompt is ${what}`, async (t) => {
    const { root, adapter, createAgent } = await startHarness(t, {
      script: [{ text: "1" }, { text: "2" }, { text: "3" }],
      model: systemPromptUpdate === undefined ? {} : { systemPromptUpdate },
    });
    let [prompt, weather] = ["first", "sunny"];
    // The prompt is read through callbacks, so assigning to the variables is enough to change the
    // next request.
    root.systemPrompt.section({ name: "harness:identity", order: 0, text: () => prompt });
    root.systemPrompt.context({ name: "weather", order: 0, text: () => weather });
    const agent = await createAgent();
    const ask = async (): Promise<void> => {
      agent.followup(say("Hi"));
      await agent.whenIdle();
    };
    await ask();
    assert.deepEqual(requestTexts(adapter, 0), ["system: first", "system: sunny", "user: Hi"]);
    prompt = "second";
    // An empty text leaves no system message behind, so the rewritten request begins with "second"
    // and goes straight on to the user. In the other row the weather stays, and must not be told
    // twice.
    if (systemPromptUpdate === undefined) weather = "";
    await ask();
    assert.deepEqual(requestTexts(adapter, 1), second);
    assert.deepEqual(
      agent.session.messages().map(({ content }) => textOf(content)),
      surface,
    );
    // The prompt is unchanged in the third turn. seq is the number of events up to here, so the
    // slice below holds only what this turn adds.
    const { seq } = agent.session;
    await ask();
    assert.ok(
      !story(agent.session)
        .slice(seq)
        .some((line) => /^(system|request)/.test(line)),
      "nothing new to record",
    );
  });
}

test("a system text that is withdrawn doesn't bring back the one before it", async (t) => {
  const { root, adapter, createAgent } = await startHarness(t, {
    script: [{ text: "1" }, { text: "2" }, { text: "3" }],
    model: { systemPromptUpdate: "in-history" },
  });
  let weather = "";
  root.systemPrompt.context({ name: "weather", order: 0, text: () => weather });
  const agent = await createAgent();
  // The loop assigns to the outer variable that the callback reads: "sunny" in the first turn,
  // "rainy" in the second and nothing in the third.
  for (weather of ["sunny", "rainy", ""]) {
    agent.followup(say("Hi"));
    await agent.whenIdle();
  }
  // Request 2 belongs to the turn without weather. Dropping only the latest text would make
  // "sunny" count again.
  assert.doesNotMatch(requestTexts(adapter, 2).join(), /sunny|rainy/);
});

test("the system prompt heads the conversation, even when the first request could not be built", async (t) => {
  const { root, adapter, createAgent } = await startHarness(t, {
    script: [{ text: "Hello" }],
    model: { systemPromptUpdate: "in-history" },
  });
  // The placeholder can't be filled, so the first turn ends without a request.
  let prompt = "You are {{nobody}}.";
  root.systemPrompt.section({ name: "harness:identity", order: 0, text: () => prompt });
  const agent = await createAgent();
  // The array is built before the first assignment, so the first round keeps the broken text and
  // the second has the good one.
  for (prompt of [prompt, "You are kind."]) {
    agent.followup(say("Hi"));
    await agent.whenIdle();
  }
  // This is request 0 although it belongs to the second turn. It carries the prompts of both
  // turns, with the system message ahead of them.
  assert.deepEqual(requestTexts(adapter, 0), ["system: You are kind.", "user: Hi", "user: Hi"]);
});

test("a model has exactly the wanted tools, whatever it was told before", () => {
  const tool = (name: string, deferLoading?: true): ToolDeclaration => ({
    name,
    description: name,
    parameters: {},
    ...(deferLoading && { deferLoading }),
  });
  // Turns "+c" or "-b" into the developer message by which a model was told of that change
  // earlier.
  const told = (...changes: string[]): ModelMessage[] =>
    changes.map((change) => {
      const type = change.startsWith("+") ? "tool-addition" : "tool-removal";
      return createMessage({
        role: "developer",
        content: [{ type, toolName: change.slice(1) }],
        source: { kind: "tools" },
      });
    });
  // Writes a plan as one line: the declared tools, with deferred ones in brackets, then a bar and
  // the changes. "a (b) | +b" declares a in full and b as deferred, and announces b.
  const plan = (...input: Parameters<typeof planTools>): string => {
    const { tools, changes } = planTools(...input);
    const declared = tools.map(({ name, deferLoading }) => (deferLoading ? `(${name})` : name));
    const signs = changes.map(({ type, toolName }) => (type === "tool-addition" ? "+" : "-") + toolName);
    return [...declared, "|", ...signs].join(" ");
  };
  const [a, b, late] = [tool("a"), tool("b"), tool("c", true)];

  // After the expected line come the arguments of planTools. In "a b | -b" the withdrawn b stays
  // declared and a change takes it away. In "a b | +b" after told("-b"), the old removal still
  // stands in the conversation, so b has to be added again even where the last argument is false.
  const cases: [string, ...Parameters<typeof planTools>][] = [
    ["a b c |", [a, b, late], undefined, [], false],
    ["a b (c) | +c", [a, b, late], undefined, [], true],
    ["a b (c) |", [a, b, late], [a, b, late], told("+c"), true],
    ["a (b) | +b", [a, b], [a], [], true],
    ["a b | -b", [a], [a, b], [], true],
    ["a b | +b", [a, b], [a, b], told("-b"), true],
    // The conversation went on with another model.
    ["a b | +b", [a, b], undefined, told("-b"), false],
    ["a |", [a], undefined, told("+b"), false],
  ];
  for (const [expected, ...input] of cases) assert.equal(plan(...input), expected);
});

test("a tool that comes during a conversation is announced in it", async (t) => {
  const { root, adapter, createAgent } = await startHarness(t, {
    script: [{ text: "1" }, { text: "2" }],
    model: { toolUpdate: "in-history" },
    tools: { read: () => "" },
  });
  const agent = await createAgent();
  agent.followup(say("Hi"));
  await agent.whenIdle();
  // Registered after the first answer, so the first request couldn't declare it.
  addTool(root, "write", () => "");
  agent.followup(say("Write"));
  await agent.whenIdle();
  assert.deepEqual(requestTexts(adapter, 1).slice(-2), ["user: Write", "developer: tool-addition"]);
  // The tool that was there from the start is declared as before. Only the new one is deferred,
  // and the tool-addition message makes it known.
  const declared = adapter.requests[1]?.tools?.map(({ name, deferLoading }) => [name, deferLoading]);
  assert.deepEqual(declared, [
    ["read", undefined],
    ["write", true],
  ]);
});
