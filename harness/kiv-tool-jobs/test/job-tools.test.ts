/*
 * These tests run the job tools against a scripted model and a real LocalJobRegistry. The start
 * helper wires both into a harness and returns startJob, which opens a job whose end the test
 * decides, and call, which runs a tool on behalf of the owning agent. What the model was sent is
 * read from adapter.requests, and a notice that has not yet reached it from agent.inbox. The last
 * two tests skip the harness and check the text functions directly.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import { requestTexts, startHarness, textOf } from "@quorvane-ai/kiv-agent-loop/testing";
import { ToolCallId } from "@quorvane-ai/kiv-brand";
import { JobId, type JobChunk, type JobOutcome, type JobView } from "@quorvane-ai/kiv-jobs";
import { LocalJobRegistry } from "@quorvane-ai/kiv-jobs-local";
import * as jobTools from "../src/index.ts";
import { fittedNotice, fitWithSuffix, renderRead } from "../src/job-texts.ts";

async function start(t: TestContext, config: object) {
  const { root, adapter, createAgent } = await startHarness(t, { script: [{ text: "Seen." }, { text: "Seen." }] });
  await root.plugin(LocalJobRegistry);
  await root.plugin(jobTools, config);
  const agent = await createAgent();
  const startJob = (output: Record<string, string>) => {
    // The job's promise is resolved from outside, by finish or by cancel. Whichever comes first
    // decides the outcome, since a promise settles once.
    const { promise: done, resolve: end } = Promise.withResolvers<JobOutcome>();
    const id = root.jobs.start({
      kind: "test",
      label: "count",
      owner: agent.id,
      run(producer) {
        for (const [channel, text] of Object.entries(output)) producer.append(text, { channel });
        return { done, cancel: () => end({ status: "killed" }) };
      },
    });
    const finish = async (result?: string, detail?: string): Promise<void> => {
      // An undefined or empty result or detail leaves its key out of the outcome altogether.
      end({ status: "completed", ...(result && { result }), ...(detail && { detail }) });
      // Both waits are needed before anything is asserted: the first for the registry to see the
      // end of the job, the second for a model request that the notice may have set off.
      await root.jobs.wait(id, 60_000, agent.id);
      await agent.whenIdle();
    };
    return { id, finish };
  };
  const call = async (name: string, args: object): Promise<string> => {
    const calls = [{ type: "tool-call", id: ToolCallId("c"), name, arguments: JSON.stringify(args) } as const];
    const { results } = await root.tools.execute({ calls, agent, signal: t.signal });
    return textOf(results[0]?.result.content ?? []);
  };
  return { agent, adapter, startJob, call };
}

test("a notice wakes an idle owner with the output and the result, as often as it may", async (t) => {
  const { agent, adapter, startJob, call } = await start(t, { maxWakes: 1 });
  // Text on the log channel is there to be left out: the expected notice has stdout, stderr under
  // its label and the result, but no "noise".
  const { id, finish } = startJob({ stdout: "out", log: "noise", stderr: "err\n" });
  await finish("42");
  const notice = `user: background job ${id} (test: count) ended: completed. Output:\nout\n[stderr]\nerr\n42`;
  assert.equal(requestTexts(adapter, 0).at(-1), notice);
  // The notice has already delivered the output, so a later read finds nothing new.
  assert.equal(await call("job_output", { job_id: id }), "(no new output)\n[status: completed]");

  // The single wake was spent on the first job. This notice therefore stays in the inbox and the
  // request count remains 1.
  await startJob({}).finish();
  assert.equal(adapter.requests.length, 1);
  assert.match(textOf(agent.inbox.nextStep[0]?.content ?? []), /\. No new output\.$/);
});

test("output that no notice carried is given once", async (t) => {
  const { agent, adapter, startJob, call } = await start(t, { inlineBytes: 100, maxWakes: 1 });
  const long = startJob({ stdout: "out\n" });
  // Four bytes of stdout and 100 of result exceed the 100 inline bytes, so the notice only points
  // to job_output. The first read then returns everything and the second nothing.
  await long.finish("r".repeat(100));
  assert.match(requestTexts(adapter, 0).at(-1) ?? "", /Read its output with job_output\.$/);
  assert.match(await call("job_output", { job_id: long.id }), /^out\nr{100}\n\[status: completed\]$/);
  assert.match(await call("job_output", { job_id: long.id }), /^\(no new output\)/);

  const queued = startJob({ stdout: "short" });
  await queued.finish();
  // With no wake left, this notice is still queued when the model reads the output itself. The
  // read returns the text and leaves nothing pending, so the model is not told twice.
  assert.match(await call("job_output", { job_id: queued.id }), /^short\n/);
  assert.equal(agent.inbox.hasPending, false);
});

test("a job that the model has stopped wakes nobody", async (t) => {
  const { agent, adapter, startJob, call } = await start(t, {});
  const { id } = startJob({});
  assert.match(await call("job_kill", { job_id: id }), /"cancellation-requested".*"status":"stopping"/);
  assert.match(await call("job_output", { job_id: id, wait: true }), /\[status: killed\]$/);
  assert.match(await call("job_kill", { job_id: id }), /already-finished/);
  assert.match(await call("job_list", {}), /"label":"count","status":"killed"/);
  assert.match(await call("job_kill", { job_id: "nothing" }), /was not found/);
  // No request was made, yet one message waits in the inbox for the next step.
  assert.deepEqual([adapter.requests.length, agent.inbox.nextStep.length], [0, 1]);
});

test("what the sandbox did to a command shows in the notice and in every read", async (t) => {
  const { adapter, startJob, call } = await start(t, {});
  const { id, finish } = startJob({ stdout: "a" });
  const detail = "exit code: 3; [sandbox: file access denied under read-only mode]";
  await finish(undefined, detail);
  assert.ok(requestTexts(adapter, 0).at(-1)?.includes(detail));
  assert.equal(await call("job_output", { job_id: id }), `(no new output)\n[status: completed, ${detail}]`);
});

test("a read shows both streams and what got lost", () => {
  // The stderr chunk is listed first on purpose: the rendered text still begins with the
  // unlabelled stream.
  const streams = [
    { channel: "stderr", text: "b", at: 0 },
    { text: "a", at: 1 },
  ];
  const lost = (paths: string) => `[some output was dropped from memory; full output: ${paths}]`;
  // A loss is reported for the lossy flag as well as for a gap before a chunk, even when lossy is
  // false.
  const cases: [chunks: JobChunk[], lossy: boolean, spillPaths: string[] | undefined, text: string][] = [
    [streams, false, undefined, "a\n[stderr]\nb"],
    [streams, true, ["/x", "/y"], `a\n[stderr]\nb\n${lost("/x, /y")}`],
    [[], true, undefined, lost("(unavailable)")],
    [[{ text: "a", at: 9, gapBefore: true }], false, ["/x"], `a\n${lost("/x")}`],
  ];
  for (const [chunks, lossy, spillPaths, text] of cases) {
    const output = { total: 0, earliest: 0, ...(spillPaths && { spillPaths }) };
    const job: JobView = { id: JobId("j"), kind: "test", label: "count", status: "running", startedAt: 0, output };
    assert.equal(renderRead({ chunks, lossy, job }), text);
  }
});

test("texts keep to a job's limit", () => {
  const output = { total: 0, earliest: 0 };
  const job: JobView = { id: JobId("j"), kind: "test", label: "€€€", status: "completed", startedAt: 0, output };
  const notices: [number, string][] = [
    [66, "background job j (test: €\n[notice truncated]\nDone; job_output."],
    [40, "background job j\nDone; job_output."],
    [3, "job"],
  ];
  for (const [outputLimitBytes, text] of notices) assert.equal(fittedNotice({ ...job, outputLimitBytes }), text);
  // Marker and suffix take 7 of the 12 bytes, and the remaining 5 hold one whole €. With a limit
  // of 3, the tail of marker plus suffix is kept instead.
  assert.equal(fitWithSuffix("€€€€€€", "!", 12, "\n[cut]"), "€\n[cut]!");
  assert.equal(fitWithSuffix("€€€€€€", "!", 3, "\n[cut]"), "t]!");
});
