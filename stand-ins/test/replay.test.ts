/*
 * Checks that a recorded run can be shown again without the runtime that made it. The tests wrap a
 * small inner runtime in a recorder, drive it through runOn, and hand the recording, or a file of
 * it, to a replay runtime that is driven the same way. One helper thus collects events and results
 * on both sides. Order matters: a recording holds only runs that finished before recording() was
 * called.
 */
import assert from "node:assert/strict";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import type { AgentRuntime, RunEvent, RunRequest, RunResult } from "@plenvaro/contracts/runs";
import { createReplayRuntime, omitPath, record } from "../src/replay/index.ts";
import { clock, requestWith } from "./direct/fixture.ts";

/**
 * Two events give three places to cut a replay off: before the first, between them, and after the
 * last.
 */
const EVENTS: RunEvent[] = [
  { type: "turn.started", turn: 1 },
  { type: "text.delta", text: "好。" },
];

/** Answers with the request's id, unless it is told to fail. */
function runtimeThat(fails = false): AgentRuntime {
  const usage = { input_tokens: 1, output_tokens: 1, cached_tokens: 0, tool_calls: 0, seconds: 1, cost_base: 0 };
  return {
    name: "inner",
    capabilities: () => ({ tool_choice: true, streaming: true, followup: true, seedable: false }),
    health: async () => ({ ok: true, detail: "fine" }),
    async run({ id }, sink): Promise<RunResult> {
      EVENTS.forEach((event) => sink(event));
      if (fails) throw new Error("the model is gone");
      return { request_id: id, status: "completed", summary: `for ${id}`, outputs: [], usage };
    },
  };
}

async function runOn(runtime: AgentRuntime, request: RunRequest, abort?: { after: number }) {
  const controller = new AbortController();
  const events: RunEvent[] = [];
  // A cut at 0 has to happen here: the sink adds an event before it compares, so it never sees a
  // length of 0.
  if (abort?.after === 0) controller.abort("user");
  const sink = (event: RunEvent): void => {
    events.push(event);
    if (events.length === abort?.after) controller.abort("user");
  };
  return { result: await runtime.run(request, sink, controller.signal), events };
}

test("a run is shown again for the same request, under the new request's id", async () => {
  const recorder = record(runtimeThat(), { clock });
  const [first, other] = [requestWith({ id: "run_1" }), requestWith({ id: "run_x", kind: "chat" })];
  assert.deepEqual((await runOn(recorder, first)).events, EVENTS);
  const early = recorder.recording();
  await runOn(recorder, other);
  await runOn(recorder, requestWith({ id: "run_2", matter_id: "mat_2" }));
  const recording = recorder.recording();
  // Three runs leave two entries. Neither the request id nor the matter id tells requests apart,
  // so run_2 took the place of run_1, while the chat is an entry of its own.
  assert.deepEqual(
    recording.runs.map(({ digest, result }) => [digest.kind, result.request_id]),
    [
      ["matter", "run_2"],
      ["chat", "run_x"],
    ],
  );
  // Taken before the later runs, this recording must stay as it was; a view of the recorder's live
  // list would show run_2 here.
  assert.deepEqual(
    early.runs.map(({ result }) => result.request_id),
    ["run_1"],
  );

  const replay = createReplayRuntime({ recording });
  const { events, result } = await runOn(replay, requestWith({ id: "run_3" }));
  assert.deepEqual(events, EVENTS);
  // The request id is rewritten, but the summary still says run_2, which shows whose result was
  // replayed.
  assert.deepEqual([result.request_id, result.status, result.summary], ["run_3", "completed", "for run_2"]);

  const unknown = requestWith({ id: "run_4", tools: { allow: [], side_effect_policy: "direct" } });
  await assert.rejects(runOn(replay, unknown), {
    name: "StandInError",
    code: "not_found",
    message: /^replay miss：没有 [0-9a-f]{64} 的录制$/,
  });
  assert.deepEqual([replay.has(first), replay.has(unknown), replay.size()], [true, false, 2]);
});

test("a replay ends where it is cut off, and never after its last event", async () => {
  const recorder = record(runtimeThat(), { clock });
  await runOn(recorder, requestWith());
  const recording = recorder.recording();
  // Maps the number of events after which the run is aborted to the number seen and the final
  // status. Cut after 1, the caller gets that event and a run.cancelled, so 2; cut after 2,
  // nothing is left to cancel, and the run is completed.
  const endings = new Map<number, [number, string]>([
    [0, [1, "cancelled"]],
    [1, [2, "cancelled"]],
    [2, [2, "completed"]],
  ]);
  for (const [after, expected] of endings) {
    const { events, result } = await runOn(createReplayRuntime({ recording }), requestWith(), { after });
    assert.deepEqual([events.length, result.status], expected, `${after}`);
    assert.equal(events.at(-1)?.type === "run.cancelled", result.status === "cancelled");
  }
});

test("a run that throws leaves the recording as it was", async () => {
  const failing = record(runtimeThat(true), { clock });
  await assert.rejects(runOn(failing, requestWith()), /the model is gone/);
  assert.deepEqual(failing.recording().runs, []);
  assert.deepEqual(await createReplayRuntime({}).health(), { ok: false, detail: "0 条录制" });
});

test("a file counts over the recording it comes after, and a bad one is refused", async (t) => {
  const dir = mkdtempSync(join(tmpdir(), "replay-"));
  t.after(() => rmSync(dir, { recursive: true }));
  const fileWith = (name: string, text: string): string => {
    writeFileSync(join(dir, name), text);
    return join(dir, name);
  };
  const recordingOf = async (id: string) => {
    const recorder = record(runtimeThat(), { clock });
    await runOn(recorder, requestWith({ id }));
    return recorder.recording();
  };
  const recording = await recordingOf("run_1");
  const file = fileWith("later.json", JSON.stringify(await recordingOf("run_2")));
  const replay = createReplayRuntime({ recording, files: [file] });
  // Both runs answer the same request, and the one from the file wins.
  assert.equal((await runOn(replay, requestWith())).result.summary, "for run_2");

  for (const text of [
    "{",
    "[]",
    JSON.stringify({ ...recording, schema_version: 2 }),
    '{"schema_version":1,"runs":[{}]}',
  ]) {
    assert.throws(() => replay.loadFile(fileWith("bad.json", text)), { code: "invalid_input" }, text);
  }
  assert.throws(() => replay.loadFile(join(dir, "none.json")), { code: "not_found" });
});

test("a path that leads nowhere leaves the request alone", () => {
  const request = { a: { b: 1, c: [{ d: 1 }], e: null }, f: 1 };
  // Each path breaks off differently: at an array, at null, at a missing key, at an inherited
  // property, and at a last key that exists only one level up.
  for (const path of ["a.c.0.d", "a.e.x", "a.x.y", "constructor.name", "a.f"]) omitPath(request, path);
  assert.deepEqual(request, { a: { b: 1, c: [{ d: 1 }], e: null }, f: 1 });
  omitPath(request, "a.b");
  omitPath(request, "f");
  assert.deepEqual(request, { a: { c: [{ d: 1 }], e: null } });
});
