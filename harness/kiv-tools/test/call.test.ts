/*
 * Follows a single call from its arguments to its result: checks on what goes in and comes out,
 * hooks before and after the tool, aborts, and observers at the end. Whatever goes wrong on the
 * way comes back as an error result with a code, not as a rejection, so the tests mostly compare
 * texts and codes. The hooks are registered once per test and read variables that the test changes
 * between calls. Where order matters, promises resolved by hand hold a hook in place while the
 * test looks at what the other calls do.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as turn } from "node:timers/promises";
import type { ContentBlock } from "@quorvane-ai/kiv-llm";
import { sleep } from "@quorvane-ai/kiv-util-values";
import type {
  PostExecuteDecision,
  PreExecuteDecision,
  ToolDefinition,
  ToolExecution,
  ToolResult,
} from "../src/index.ts";
import { ToolArgsError } from "../src/index.ts";
import { call, startTools, textOf, textTool } from "./live-tools.ts";

const say = (text: string): ContentBlock[] => [{ type: "text", text }];

test("a tool's value is checked, shown and frozen", async (t) => {
  const { tools, run } = await startTools(t);
  const value = { lines: [1, 2] };
  let final: ToolExecution | undefined;
  tools.register({
    ...textTool("count", (_, execution) => {
      // Kept so that the test can see after the call that the execution was frozen in the end.
      final = execution;
      tools.concludeTurn(execution);
      return value;
    }),
    output: {
      schema: { type: "object", properties: { lines: { type: "array" } } },
      // `render` gets the call's arguments first and the tool's value second, so the text can name
      // the file that was asked for.
      render: ({ of }, found) => say(`${of as string}: ${JSON.stringify(found)}`),
      presentationMeta: () => ({ icon: "hash" }),
    },
  });
  const result = await run("count", { of: "a.txt" });
  assert.deepEqual(result, {
    isError: false,
    value: { lines: [1, 2] },
    content: say('a.txt: {"lines":[1,2]}'),
    meta: { icon: "hash" },
    concludesTurn: true,
  });
  assert.ok(!result.isError && Object.isFrozen(result) && Object.isFrozen((result.value as typeof value).lines));
  // The tool's own object stays unfrozen although the result is frozen to its depths: the result
  // holds a copy, and the tool may go on using what it returned.
  assert.ok(!Object.isFrozen(value) && Object.isFrozen(final));
});

test("whatever goes wrong with a call is its result", async (t) => {
  const { tools, run } = await startTools(t);
  // Takes the error first and gives back a function that throws it, which can stand in for any
  // member of a tool.
  const fail = (error: unknown) => (): never => {
    throw error;
  };
  const { output } = textTool("", () => "");
  // Each case has a label, the members that replace those of a working tool, the code and the
  // message. An error with an empty message is told by its name, hence "Error" for the platform
  // failure. -0 is refused because JSON would write it as 0 and lose the sign.
  const cases: [string, Partial<ToolDefinition>, string, string][] = [
    [
      "a failure with a code",
      { execute: fail(new ToolArgsError(["a", "b"])) },
      "INVALID_ARGS",
      "invalid arguments: a; b",
    ],
    [
      "a failure of the platform",
      { execute: fail(Object.assign(new Error(""), { code: "ECONNREFUSED" })) },
      "ECONNREFUSED",
      "Error",
    ],
    ["no error at all", { execute: fail("nope") }, "TOOL_FAILED", "nope"],
    [
      "not even a text",
      { execute: fail(Object.create(null)) },
      "TOOL_FAILED",
      "something was thrown that is no error and has no text",
    ],
    [
      "no JSON",
      { execute: () => -0 },
      "INVALID_TOOL_OUTPUT",
      'tool "x" returned invalid output: value is not lossless JSON',
    ],
    [
      "another type",
      { execute: () => 1 },
      "INVALID_TOOL_OUTPUT",
      'tool "x" returned invalid output: "value" must be a string',
    ],
    [
      "no JSON to show",
      { output: { ...output, render: () => [{ type: "text", text: undefined as never }] } },
      "INVALID_TOOL_OUTPUT",
      'tool "x" returned invalid output: output.render returned non-lossless JSON',
    ],
    [
      "no details to show",
      { output: { ...output, presentationMeta: fail(new Error("gone")) } },
      "TOOL_PROJECTION_FAILED",
      'tool "x" output.presentationMeta failed: gone',
    ],
    [
      "no time left",
      { execute: (_, { signal }) => sleep(60_000, signal).then(() => ""), timeoutMs: 1 },
      "TOOL_TIMEOUT",
      "timed out after 1 ms",
    ],
    ["a last word that fails", { projectContent: fail(new Error("no content")) }, "TOOL_FAILED", "no content"],
  ];
  for (const [what, members, code, message] of cases) {
    const withdraw = tools.register({ ...textTool("x", () => "fine"), ...members });
    const result = await run("x");
    // The name must be free again before the next round registers it. After the last round it
    // stays free, which the final assertion relies on.
    await withdraw();
    assert.ok(result.isError, what);
    assert.deepEqual(
      [result.error.info.code, result.error.message, textOf(result)],
      [code, message, `Error: ${message}`],
    );
  }
  assert.equal(textOf(await run("x")), 'Error: unknown tool "x"');
});

test("a tool gets no arguments that its schema refuses", async (t) => {
  const { tools } = await startTools(t);
  const parameters = { type: "object", properties: { path: { type: "string" } }, required: ["path"] };
  const received: unknown[] = [];
  const note: ToolDefinition["execute"] = (args) => (received.push(args), "");
  tools.register(textTool("checked", note, { parameters }));
  // The added `minProperties` keeps this schema from being enforced: the empty call below gets
  // through although `path` is missing. That the arguments are an object is still demanded, so
  // "[]" is refused.
  tools.register(textTool("unchecked", note, { parameters: { ...parameters, minProperties: 1 } }));
  const cases: [string, string, string][] = [
    ["checked", '{"path":"a"}', ""],
    ["checked", "", 'Error: invalid arguments: "arguments.path" is required'],
    ["checked", '{"path":', "Error: invalid arguments: expected the text of a JSON object"],
    ["unchecked", "[]", "Error: invalid arguments: expected the text of a JSON object"],
    ["unchecked", "", ""],
  ];
  // The names repeat, so the place in the list serves as id.
  const calls = cases.map(([name, text], place) => call(name, text, String(place)));
  const { results } = await tools.execute({ calls, signal: new AbortController().signal });
  assert.deepEqual(
    results.map(({ result }) => textOf(result)),
    cases.map(([, , text]) => text),
  );
  // Two of the five calls reached a tool. The second `{}` comes from the empty text, which counts
  // as no arguments.
  assert.deepEqual(received, [{ path: "a" }, {}]);
});

test("hooks decide whether a tool runs and what becomes of its result", async (t) => {
  const { root, tools, run } = await startTools(t);
  let ran = 0;
  tools.register(textTool("x", () => (ran++, "own")));
  let before: PreExecuteDecision | undefined;
  let after: PostExecuteDecision | undefined;
  // `before` and `after` are read at each call, and `undefined` passes the decision on to `next`.
  root.on("tools/pre-execute", async (_, next) => before ?? next());
  root.on("tools/post-execute", async (_execution, _result, next) => after ?? next());
  const denial = { kind: "deny", reason: "not on Sundays", info: { name: "Sunday", code: "SUNDAY" } } as const;
  const answer = (value: string): PreExecuteDecision => ({
    kind: "answer",
    result: { isError: false, value, content: say("?") },
  });
  const contexts = [{ content: say("by the way"), source: { kind: "hook" } }];
  // The columns are the decision before, the decision after, how often the tool ran, the text and
  // the code. A denial stays an error even if the later hook accepts with another value. An answer
  // given in the tool's place must fit its output schema too, so 1 is refused where a string is
  // declared. A decision of no known kind, like `{}`, denies the call.
  const cases: [typeof before, typeof after, number, string, string?][] = [
    [undefined, undefined, 1, "own"],
    [denial, undefined, 0, "Error: not on Sundays", "SUNDAY"],
    [undefined as never, { kind: "accept", value: "changed" }, 1, "changed"],
    [denial, { kind: "accept", value: "changed" }, 0, "Error: not on Sundays", "SUNDAY"],
    [undefined, { kind: "accept", content: say("reworded"), additionalContexts: contexts }, 1, "reworded"],
    [undefined, { kind: "block", feedback: say("secret"), additionalContexts: contexts }, 1, "secret", "TOOL_BLOCKED"],
    [answer("theirs"), undefined, 0, "theirs"],
    [
      answer(1 as never),
      undefined,
      0,
      'Error: tool "x" returned invalid output: "value" must be a string',
      "INVALID_TOOL_OUTPUT",
    ],
    [
      { kind: "allow", signal: AbortSignal.abort() },
      undefined,
      0,
      "Error: tool call aborted before dispatch",
      "TOOL_ABORTED_BEFORE_DISPATCH",
    ],
    [{} as never, undefined, 0, "Error: ToolRefusedError", "TOOL_DENIED"],
  ];
  for (const [first, last, runs, text, code] of cases) {
    // `ran` has to go back to 0, as each case states its own count.
    [before, after, ran] = [first, last, 0];
    const result = await run("x");
    assert.deepEqual([ran, textOf(result), result.isError ? result.error.info.code : undefined], [runs, text, code]);
    // Contexts are expected just where the later hook gave some; in the other cases both sides are
    // `undefined`.
    assert.deepEqual(result.additionalContexts, last?.additionalContexts);
  }
});

test("after every call whose turn came the hooks are heard once, and after those before it", async (t) => {
  const { root, tools, run, createAgent } = await startTools(t);
  const heard: string[] = [];
  const gate = Promise.withResolvers<void>();
  let isSlow = false;
  root.on("tools/pre-execute", async ({ name }, next) => {
    // This wait takes no notice of the call's signal, so the hook goes on after its call was
    // aborted.
    if (isSlow) await gate.promise;
    heard.push("before");
    return name === "denied" ? { kind: "deny" as const, reason: "no" } : next();
  });
  root.on("tools/post-execute", (_execution, _result, next) => (heard.push("after"), next()));
  const agent = createAgent();
  const controller = new AbortController();
  tools.register(textTool("fine", () => ""));
  tools.register(textTool("denied", () => ""));
  tools.register(textTool("throwing", () => Promise.reject(new Error())));
  // Aborts its own call while it runs and then never settles, so the result can only come from the
  // abort.
  tools.register(textTool("aborted", () => (controller.abort(), new Promise(() => {}))));
  for (const name of ["fine", "denied", "throwing"]) await run(name, {}, { agent });
  // A separate agent, because work that never ends would hold up the next exclusive calls of
  // `agent` for good.
  await run("aborted", {}, { agent: createAgent(), signal: controller.signal });
  // Four calls with two entries each make 8, whether the tool succeeded, was denied, threw or was
  // aborted.
  assert.deepEqual(heard, Array.from({ length: 4 }, () => ["before", "after"]).flat());
  await run("unknown", {}, { agent });
  // An unknown name adds one entry instead of two: 8 + 1 = 9.
  assert.equal(heard.length, 9);

  heard.length = 0;
  isSlow = true;
  const cancelled = new AbortController();
  const result = run("fine", {}, { agent, signal: cancelled.signal });
  // Gives the call time to reach the closed gate; the abort is meant to find it inside the hook.
  await turn();
  cancelled.abort();
  assert.equal(textOf(await result), "Error: tool call aborted before dispatch");
  const next = run("fine", {}, { agent });
  await turn();
  // The aborted call has its result, but its hook still hangs at the gate. The next call must not
  // get ahead of it, so nothing has been heard.
  assert.deepEqual(heard, []);
  gate.resolve();
  await next;
  // The first pair belongs to the aborted call, whose hooks are still run to their end, and the
  // second pair to the call that waited.
  assert.deepEqual(heard, ["before", "after", "before", "after"]);
});

test("an aborted call doesn't wait for the hooks after it for long", async (t) => {
  const { root, tools, run, createAgent } = await startTools(t);
  const agent = createAgent();
  const controller = new AbortController();
  const { signal } = controller;
  const verdict = Promise.withResolvers<PostExecuteDecision>();
  const started = Promise.withResolvers<void>();
  let heard = 0;
  root.on("tools/post-execute", (execution, _result, next) => {
    heard += 1;
    // Only the first call's hook waits for `verdict`; later ones decide at once.
    if (heard > 1) return next();
    // The tool has a time limit of its own, yet the hook sees the very signal that the caller
    // passed in.
    assert.equal(execution.signal, signal, "what limited the tool doesn't limit them");
    started.resolve();
    return verdict.promise;
  });
  tools.register(textTool("write", () => "a secret that they would have held back", { timeoutMs: 60_000 }));
  // Only `setTimeout` is mocked. `turn` rests on `setImmediate` and goes on working.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const result = run("write", {}, { agent, signal });
  // By now the tool has finished and the hook is deciding, so the abort cuts short the wait for
  // the hook, not the tool.
  await started.promise;
  controller.abort();
  // The abort has to be dealt with before the mocked clock moves, or the 1000 ms would pass before
  // anything waits for them.
  await turn();
  t.mock.timers.tick(1000);
  // The tool's text must not show up here, since the hook hadn't yet decided whether it may be
  // seen.
  assert.equal(textOf(await result), "Error: tool call aborted");

  const next = run("write", {}, { agent });
  await turn();
  // Still 1: the next call waits for the open verdict, even though the aborted call has long been
  // answered.
  assert.equal(heard, 1);
  verdict.resolve({ kind: "accept" });
  assert.equal((await next).isError, false);
});

test("a tool that is withdrawn while its call waits for approval doesn't run", async (t) => {
  const { root, tools, run } = await startTools(t);
  let ran = 0;
  const withdraw = tools.register(textTool("x", () => (ran++, "")));
  root.on("tools/pre-execute", async (_, next) => {
    // The tool is there when the call begins and gone once the hook allows it, so it has to be
    // looked up again before it runs.
    await withdraw();
    return next();
  });
  assert.equal(textOf(await run("x")), 'Error: unknown tool "x"');
  assert.equal(ran, 0);
});

test("observers hear of the calls of their scope, and can't change them", async (t) => {
  const { root, tools, run, warnings, createAgent, openScope } = await startTools(t);
  // Any object can be a scope's key. This one becomes the parent of the first agent's scope, but
  // not of the other's.
  const preset = {};
  const agent = createAgent(preset);
  const other = createAgent();
  const heard: string[] = [];
  const listen = (who: string) => (execution: ToolExecution, result: ToolResult) =>
    void heard.push(`${who}: ${execution.name} ${Object.isFrozen(execution) && Object.isFrozen(result)}`);
  // One observer throws at once and one rejects later. Both come before the listeners, which must
  // hear of the call all the same.
  root.on("tools/result", () => {
    throw new Error("broken");
  });
  root.on("tools/result", () => Promise.reject(new Error("broken later")));
  root.on("tools/result", listen("all"));
  openScope(preset).on("tools/result", listen("preset"));
  agent.ctx.on("tools/result", listen("agent"));
  tools.register(textTool("x", () => "fine"));

  assert.equal(textOf(await run("x", {}, { agent })), "fine");
  // `splice(0)` compares the entries and empties the list in one go, so the next check starts
  // afresh.
  assert.deepEqual(heard.splice(0), ["all: x true", "preset: x true", "agent: x true"]);
  await run("x", {}, { agent: other });
  await run("x");
  // Neither the other agent nor a call without an agent lies within the preset's or the first
  // agent's scope, so only the root's listener hears them.
  assert.deepEqual(heard, ["all: x true", "all: x true"]);
  const lines = ["broken", "broken later"].map((what) => `tool "x" (x): tools/result observer failed: ${what}`);
  // Each run warns anew, so only the first two lines, those of the first run, are compared.
  assert.deepEqual(warnings.slice(0, 2), lines);
});
