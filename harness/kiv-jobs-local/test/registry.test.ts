import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import { route, startHarness, story } from "@quorvane-ai/kiv-agent-loop/testing";
import type { JobOutcome, JobProducer, JobSpec } from "@quorvane-ai/kiv-jobs";
import { SessionId } from "@quorvane-ai/kiv-session";
import { LocalJobRegistry } from "../src/index.ts";

async function start(t: TestContext) {
  const harness = await startHarness(t);
  const { root } = harness;
  const fiber = root.plugin(LocalJobRegistry, { retainBytes: 8, settledRetainBytes: 2, maxConcurrentJobsPerOwner: 2 });
  await fiber;
  const { jobs } = root;
  const events: string[] = [];
  jobs.events.subscribe({ owners: "all" }, (event) => events.push("cause" in event ? event.cause : event.type));
  const startJob = (spec: Partial<JobSpec> = {}) => {
    const { promise: done, resolve: end } = Promise.withResolvers<JobOutcome>();
    const producers: JobProducer[] = [];
    const run = (producer: JobProducer) => {
      producers.push(producer);
      producer.updateProgress("staged");
      return { done, cancel: (detail: string) => end({ status: "killed", detail }) };
    };
    const id = jobs.start({ kind: "test", label: "a job", run, ...spec });
    return { id, end, write: (text: string) => producers[0]?.append(text) };
  };
  return { ...harness, fiber, jobs, events, startJob };
}

test("the model reads each byte and the result once, and learns what was dropped", async (t) => {
  const { jobs, startJob, warnings } = await start(t);
  const { id, write, end } = startJob();
  const read = () => {
    const { chunks, lossy, result } = jobs.read(id);
    return [chunks.map(({ text }) => text).join(""), lossy, result];
  };
  write("ab");
  assert.deepEqual(read(), ["ab", false, undefined]);
  write("€€€");
  assert.equal((await jobs.wait(id, 1)).status, "running");
  await assert.rejects(jobs.wait(id, 60_000, undefined, AbortSignal.abort()), { code: "JOB_WAIT_ABORTED" });
  await assert.rejects(jobs.wait(id, 0), /invalid wait timeout/);
  end({ status: "completed", result: "42" });
  await jobs.wait(id, 60_000);
  write("late");
  assert.deepEqual(read(), ["€€", true, "42"]);
  assert.deepEqual(read(), ["", false, undefined]);
  assert.deepEqual(jobs.get(id).output, { total: 11, earliest: 11 });
  assert.equal(jobs.kill(id), "already-finished");
  assert.deepEqual(warnings, [`jobs: append to settled job ${id} dropped`]);
});

test("a source that fails stops alone, and the last output is fetched before the job settles", async (t) => {
  const { jobs, startJob, warnings } = await start(t);
  let stream = "a";
  const read = (from: number) => ({ text: stream.slice(from), nextOffset: stream.length, lossy: false });
  const { id, end } = startJob({ output: [{ read: () => assert.fail("gone") }, { channel: "stdout", read }] });
  stream += "b";
  end({ status: "completed" });
  assert.equal((await jobs.wait(id, 60_000)).output.total, 2);
  assert.deepEqual(warnings, [`jobs: output source for ${id} failed; its stream stops here: gone`]);
});

test("a job is its owner's alone, and ends with it", async (t) => {
  const { root, jobs, startJob, events } = await start(t);
  const owner = SessionId("owner");
  assert.throws(() => startJob({ owner }), { code: "JOB_OWNER_NOT_LIVE" });
  const { agent, dispose } = await root.agents.create({ sessionId: owner, agentOptions: route });
  const { id } = startJob({ owner });
  startJob({ owner });
  assert.throws(() => startJob({ owner }), { code: "JOB_LIMIT_REACHED" });
  assert.throws(() => jobs.kill(id, SessionId("other")), { code: "JOB_NOT_FOUND" });
  assert.deepEqual(jobs.list(SessionId("other")), []);
  assert.equal(jobs.kill(id, owner, "enough"), "requested");
  assert.equal((await jobs.wait(id, 60_000, owner)).detail, "enough");
  await dispose();
  assert.equal(events.join(), "registered,registered,stopping,kill,stopping,teardown,removed,removed");
  assert.equal(story(agent.session).join(), "job/registered,job/registered,job/settled,job/settled");
});

test("work that can't be cancelled doesn't hold up the end of the service", async (t) => {
  const { fiber, startJob, createAgent, warnings } = await start(t);
  const agent = await createAgent();
  startJob({ owner: agent.id, run: () => ({ done: new Promise(() => {}), cancel: () => assert.fail("stuck") }) });
  await fiber.dispose();
  assert.match(warnings.join(), /job record forced failed and work may be orphaned: stuck/);
  assert.equal(agent.session.snapshotEvents().find((event) => event.type === "job/settled")?.data.status, "failed");
});
