import type { MatterEvent } from "../records/matter-event.ts";

/** Where a matter's latest run stands, as far as its timeline tells. */
export interface MatterRunState {
  run_id?: string;
  /** Absent while it is live, and when it was cut off or stopped to wait for setup. */
  last?: "answered" | "failed";
  /** What it stopped to wait for. */
  blocked?: MatterEvent["blocked"];
}

export function matterRunStateOf(timeline: readonly MatterEvent[]): MatterRunState {
  // A later line can name an earlier run, as the note about a held send does.
  const run_id = (timeline.findLast(({ kind }) => kind === "run") ?? timeline.findLast((line) => line.run_id))?.run_id;
  if (run_id === undefined) return {};
  const lines = timeline.filter((line) => line.run_id === run_id);
  const outcome = lines.findLast(({ kind, failed }) => kind === "agent_message" || failed);
  const blocked = lines.findLast((line) => line.blocked)?.blocked;
  return { run_id, ...(outcome && { last: outcome.failed ? "failed" : "answered" }), ...(blocked && { blocked }) };
}
