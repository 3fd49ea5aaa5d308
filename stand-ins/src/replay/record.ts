import type { AgentRuntime, RunEvent } from "@plenvaro/contracts/runs";
import type { Clock } from "@plenvaro/core";
import { DEFAULT_OMIT, type RecordedRun, type RunRecording, runRequestHash } from "./recording.ts";

export interface RecordOptions {
  clock: Clock;
  /** To go on with. It stays as it is. */
  into?: RunRecording;
  /** Dotted paths of a request that don't tell runs apart. A replay needs the same. */
  omit?: readonly string[];
}

export interface RecordingRuntime extends AgentRuntime {
  recording(): RunRecording;
}

/** The runtime, with a record of each run that it ended. One that throws leaves none. */
export function record(inner: AgentRuntime, options: RecordOptions): RecordingRuntime {
  const { clock, into, omit = DEFAULT_OMIT } = options;
  const runs = new Map<string, RecordedRun>(into?.runs.map((run) => [run.hash, run]));
  return {
    name: inner.name,
    capabilities: () => inner.capabilities(),
    health: () => inner.health(),
    async run(request, sink, signal, steering) {
      const events: RunEvent[] = [];
      const keep = (event: RunEvent): void => {
        events.push(event);
        sink(event);
      };
      const result = await inner.run(request, keep, signal, steering);
      const { kind, workspace_id, actor, tools } = request;
      const hash = runRequestHash(request, omit);
      runs.set(hash, {
        hash,
        digest: { kind, workspace_id, role_id: actor.role_id, tools: tools.allow.toSorted() },
        events,
        result,
        recorded_by: inner.name,
        recorded_at: clock.now(),
      });
      return result;
    },
    recording: () => ({ schema_version: 1, runs: Array.from(runs.values(), (run) => ({ ...run })) }),
  };
}
