/*
 * Checks background jobs from their start to their end, with a model server that steers the agent
 * and a real shell that does the work. The first test lets a job print more than is kept in memory
 * and measures the file that holds the rest. The others end a run while a job still sleeps, once
 * by an answer and once by a signal, and look in the session's log for its end.
 */
import assert from "node:assert/strict";
import { statSync } from "node:fs";
import { test } from "node:test";
import { type ScriptEntry, type SeenRequest, startModelServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import { Machine, sessionIdIn } from "./kiv-program.ts";

const bash = (command: string, run_in_background = false) => ({
  name: "bash",
  arguments: { description: "Works", command, run_in_background },
});
const textOf = ({ messages }: SeenRequest): string => JSON.stringify(messages);

test("a job that writes 10 MB ends while the agent works, and its whole output is in a file", async (t) => {
  let size = 0;
  const server = await startModelServer({
    // Keeps no count of steps. The next answer follows from what the conversation already
    // contains, so it doesn't matter how many requests pass before the job ends.
    otherwise(request) {
      const text = textOf(request);
      const id = /background job (job-\w+)/.exec(text)?.[1];
      const path = /dropped from memory; full output: ([^\]]+)\]/.exec(text)?.[1];
      // Each line is 10 bytes with its line break, so this writes a million lines.
      if (!id) return { toolCalls: [bash("yes 123456789 | head -c 10000000", true)] };
      // Short foreground calls keep the agent busy until the notice of the job's end arrives.
      if (!text.includes("Read its output with job_output")) return { toolCalls: [bash("sleep 0.1")] };
      // The quotes tell a call by that name from the notice, which mentions the tool without them.
      if (!text.includes('"job_output"')) return { toolCalls: [{ name: "job_output", arguments: { job_id: id } }] };
      // Measured while the run is still going. Without a path it stays 0, and the assertion fails.
      size = path ? statSync(path).size : 0;
      return { text: "Done." };
    },
  });
  t.after(() => server[Symbol.asyncDispose]());
  const machine = await Machine.create(t, server.environment);
  const { status, stderr } = await machine.run("headless", "Go.");
  assert.deepEqual([status, size], [0, 10_000_000], stderr);
});

for (const ending of ["its answer", "SIGINT"]) {
  test(`a run that ends with ${ending} stops its jobs`, async (t) => {
    const isAsked = Promise.withResolvers<void>();
    // The second command waits for the file that the first one makes, so the job is surely running
    // when the model is asked again.
    const script: ScriptEntry[] = [
      { toolCalls: [bash("touch started; sleep 600", true), bash("until [ -e started ]; do sleep 0.05; done")] },
      () => {
        isAsked.resolve();
        // For SIGINT the request stays open, so that the run can't end with an answer first.
        return ending === "SIGINT" ? new Promise(() => {}) : { text: "It runs." };
      },
    ];
    const server = await startModelServer({
      otherwise(request) {
        const entry = script.shift() ?? { text: "Woken." };
        return typeof entry === "function" ? entry(request) : entry;
      },
    });
    t.after(() => server[Symbol.asyncDispose]());
    const machine = await Machine.create(t, server.environment);
    const run = machine.start("headless", "Go.");
    await Promise.race([isAsked.promise, run.ending]);
    if (ending === "SIGINT") run.child.kill("SIGINT");
    const { status, stdout, stderr } = await run.ending;
    assert.deepEqual([status, stdout], ending === "SIGINT" ? [130, ""] : [0, "It runs.\n"], stderr);
    // On a signal the service ends its jobs by itself, perhaps before the run looks.
    if (ending !== "SIGINT") assert.match(stderr, /^kiv: stopped background job job-\w+: "touch started; sleep 600"$/m);
    // The log is read after the process has gone, so the end of the job must have been written
    // before that.
    const settled = (await machine.eventsOf(sessionIdIn(stderr))).find((event) => event.type === "job/settled");
    assert.equal(settled?.data.status, "killed");
  });
}
