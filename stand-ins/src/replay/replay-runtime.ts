/*
 * Serves recorded runs in place of a live runtime. Recordings from files are checked as they are
 * read, and all are held in one map by request hash; run looks its request up there, sends the
 * stored events to the sink in order and returns the stored result. More can be loaded after
 * creation, and has, size and health go by what the map holds when they are called.
 */
import { readTextFile } from "@plenvaro/core";
import type { AgentRuntime, RunRequest } from "@plenvaro/contracts/runs";
import { z } from "zod";
import { StandInError } from "../stand-in-error.ts";
import { DEFAULT_OMIT, type RecordedRun, type RunRecording, runRequestHash } from "./recording.ts";

export interface ReplayOptions {
  recording?: RunRecording;
  /** Of two recordings of the same run, the later counts, and files come after `recording`. */
  files?: readonly string[];
  /** As it was recorded with. */
  omit?: readonly string[];
}

export interface ReplayRuntime extends AgentRuntime {
  load(recording: RunRecording): void;
  loadFile(path: string): void;
  has(request: RunRequest): boolean;
  size(): number;
}

/**
 * Loose objects keep the members that aren't named here. Plain ones would strip them, and replayed
 * events would lose all but their type.
 */
const RecordingFile = z.object({
  schema_version: z.literal(1),
  runs: z.array(
    z.looseObject({
      hash: z.string(),
      events: z.array(z.looseObject({ type: z.string() })),
      result: z.looseObject({ status: z.string() }),
    }),
  ),
});

/** Answers each request as it was answered when it was recorded. It fails on a request that never was. */
export function createReplayRuntime({ recording, files = [], omit = DEFAULT_OMIT }: ReplayOptions): ReplayRuntime {
  const runs = new Map<string, RecordedRun>();
  const runtime: ReplayRuntime = {
    name: "replay",
    capabilities: () => ({ tool_choice: false, streaming: true, followup: false, seedable: true }),
    health: async () => ({ ok: runs.size > 0, detail: `${runs.size} 条录制` }),
    load(loaded) {
      for (const run of loaded.runs) runs.set(run.hash, run);
    },
    // The file is read and checked in full before load runs, so a bad file leaves the map
    // unchanged.
    loadFile: (path) => runtime.load(readRecording(path)),
    has: (request) => runs.has(runRequestHash(request, omit)),
    size: () => runs.size,
    async run(request, sink, signal) {
      const hash = runRequestHash(request, omit);
      const run = runs.get(hash);
      if (!run) {
        const details = { hash, request_id: request.id, known: runs.size };
        throw new StandInError("not_found", `replay miss：没有 ${hash} 的录制`, details);
      }
      // The id is left out of the hash by default, so the recorded result may carry another
      // request's id; the caller gets its own. The copy keeps callers from changing the recording.
      const result = { ...structuredClone(run.result), request_id: request.id };
      for (const event of run.events) {
        // Checked before each event: an abort during the second of three events sends
        // run.cancelled instead of the third, while one during the last event leaves the recorded
        // result.
        if (signal.aborted) {
          sink({ type: "run.cancelled" });
          return { ...result, status: "cancelled" };
        }
        sink(structuredClone(event));
      }
      return result;
    },
  };
  if (recording) runtime.load(recording);
  for (const path of files) runtime.loadFile(path);
  return runtime;
}

function readRecording(path: string): RunRecording {
  const text = readTextFile(path);
  if (text === undefined) throw new StandInError("not_found", `没有这个录制文件：${path}`, { path });
  let json: unknown;
  try {
    json = JSON.parse(text);
  } catch {
    throw new StandInError("invalid_input", `录制文件不是 JSON：${path}`, { path });
  }
  const parsed = RecordingFile.safeParse(json);
  if (!parsed.success) {
    throw new StandInError("invalid_input", `录制文件的版本或格式不对：${path}`, { path, issues: parsed.error.issues });
  }
  // The events and results in it are those of the runtime that was recorded.
  return parsed.data as unknown as RunRecording;
}
