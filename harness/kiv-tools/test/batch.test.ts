/*
 * Checks how the calls of a batch, and of batches one after another, share their time: what may
 * overlap, what has to wait and what an abort or a failure leaves behind. The tools write down
 * when they start or end, or stay open until the test releases them, which makes the order visible
 * without real delays. A `turn` gives pending work a chance to move on before the test looks or
 * aborts.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as turn } from "node:timers/promises";
import type { ToolResult } from "../src/index.ts";
import { call, startTools, textOf, textTool } from "./live-tools.ts";

const safe = { isConcurrencySafe: () => true };

test("a call that isn't known to be safe runs alone, in its place", async (t) => {
  const { tools } = await startTools(t);
  let file = "old";
  const steps: string[] = [];
  // The pause between the two entries gives other calls room to start, so an overlap shows in the
  // order of `steps`.
  const step = async (name: string): Promise<void> => {
    steps.push(`${name} starts`);
    await turn();
    steps.push(`${name} ends`);
  };
  const read = async (): Promise<string> => {
    await step("read");
    return file;
  };
  const throwing = (): never => {
    throw new Error("can't tell");
  };
  tools.register(textTool("read", read, safe));
  // No predicate, one that answers with the text "true" and one that throws: anything but a real
  // `true` makes the call exclusive.
  const writers = [{}, { isConcurrencySafe: () => "true" as never }, { isConcurrencySafe: throwing }];
  for (const [place, more] of writers.entries()) {
    const write = async (): Promise<string> => {
      await step("write");
      return (file = `new ${place}`);
    };
    tools.register(textTool(`write ${place}`, write, more));
    steps.length = 0;
    // An id defaults to the name, so the repeated reads need ids of their own.
    const calls = [call("read"), call("read", {}, "2"), call(`write ${place}`), call("read", {}, "3")];
    const { results } = await tools.execute({ calls, signal: new AbortController().signal });
    const [first, , , last] = results.map(({ result }) => textOf(result));
    // `file` lives on from round to round. In round 1 the first read still finds "new 0", and the
    // last one, after the write, finds "new 1".
    assert.deepEqual([first, last], [place === 0 ? "old" : `new ${place - 1}`, `new ${place}`]);
    const reads = ["read starts", "read starts", "read ends", "read ends"];
    // The two reads overlap, the write has the time to itself, and the last read doesn't overtake
    // it.
    assert.deepEqual(steps, [...reads, "write starts", "write ends", "read starts", "read ends"]);
  }
});

test("a tool that ignores its abort holds up the agent's next exclusive call, and nothing else", async (t) => {
  const { tools, run, createAgent } = await startTools(t);
  const agent = createAgent();
  const work = Promise.withResolvers<string>();
  const ran: string[] = [];
  tools.register(textTool("stuck", () => work.promise));
  tools.register(textTool("write", () => (ran.push("write"), "")));
  tools.register(textTool("read", () => (ran.push("read"), ""), safe));

  const controller = new AbortController();
  const calls = [call("stuck"), call("write")];
  const started: string[] = [];
  const batch = tools.execute({
    calls,
    agent,
    signal: controller.signal,
    onStart: ({ name }) => void started.push(name),
  });
  // Lets "stuck" start, so that the abort finds one call running and one still waiting; their
  // codes differ for that reason.
  await turn();
  controller.abort();
  const codes = (await batch).results.map(({ result }) => result.isError && result.error.info.code);
  assert.deepEqual(codes, ["TOOL_ABORTED", "TOOL_ABORTED_BEFORE_DISPATCH"]);
  assert.deepEqual(started, ["stuck"]);

  // Not awaited, since it can't run before `work` is resolved below. The safe read and the other
  // agent's write get through in the meantime.
  const next = run("write", {}, { agent });
  await run("read", {}, { agent });
  await run("write", {}, { agent: createAgent() });
  const given = new AbortController();
  const givenUp = run("write", {}, { agent, signal: given.signal });
  given.abort();
  assert.equal((await givenUp).isError, true);
  // This "write" is the other agent's. The call given up while it waited never runs, so only
  // `next` adds another one at the end.
  assert.deepEqual(ran, ["read", "write"]);
  work.resolve("done at last");
  await next;
  assert.deepEqual(ran, ["read", "write", "write"]);
});

test("only so many calls run at once, and each result is told as soon as it is there", async (t) => {
  const { tools } = await startTools(t);
  const waiting: (() => void)[] = [];
  let atOnce = 0;
  const wait = async (): Promise<string> => {
    // The call that is just entering isn't in `waiting` yet, hence the one added: with seven
    // parked, the eighth counts 8.
    atOnce = Math.max(atOnce, waiting.length + 1);
    await new Promise<void>((resolve) => waiting.push(resolve));
    return "";
  };
  tools.register(textTool("wait", wait, safe));
  const calls = Array.from({ length: 20 }, (_, place) => call("wait", {}, String(place)));
  // Without a limit of its own, a batch runs 8 calls at once.
  for (const [maxParallel, expected] of [
    [undefined, 8],
    [2, 2],
  ] as const) {
    atOnce = 0;
    const told: string[] = [];
    const onResult = ({ id }: { id: string }): void => void told.push(id);
    const signal = new AbortController().signal;
    const batch = tools.execute({ calls, signal, onResult, ...(maxParallel && { maxParallel }) });
    // Those that came last go first.
    for (let done = 0; done < calls.length; done += 1) {
      // Releases the call parked last and goes on only when its result is told. Were results held
      // back until the calls before them are done, this loop would never end.
      while (waiting.length === 0) await turn();
      waiting.pop()?.();
      while (told.length <= done) await turn();
    }
    await batch;
    assert.equal(atOnce, expected);
    assert.notDeepEqual(
      told,
      calls.map(({ id }) => id),
    );
  }
});

test("a batch whose calls can't be noted down fails, after what runs has ended", async (t) => {
  const { tools } = await startTools(t);
  const results: ToolResult[] = [];
  tools.register(textTool("read", async () => (await turn(), ""), safe));
  const onStart = ({ id }: { id: string }): void => {
    if (id === "2") throw new Error("the disk is full");
  };
  const batch = {
    calls: ["1", "2", "3"].map((id) => call("read", {}, id)),
    signal: new AbortController().signal,
    maxParallel: 2,
    onStart,
    onResult: (_: unknown, result: ToolResult) => void results.push(result),
  };
  await assert.rejects(tools.execute(batch), /the disk is full/);
  // Call 1 was already running when noting down call 2 failed. Its result is still told before the
  // batch rejects, and call 3 never starts.
  assert.equal(results.length, 1);
});
