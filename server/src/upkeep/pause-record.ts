import type { UpdateBusyCounts } from "@plenvaro/api/routes/upkeep/update-pause";
import type { JsonFileForm } from "@plenvaro/core";
import { isCount, isRecord } from "@quorvane-ai/kiv-util-values";

export const PAUSE_FILE = "update-pause.json";

/** The rest of a run is in the event log. */
export interface PausedRun {
  run_id: string;
  workspace_id: string;
  /** Only a brief that the matter's timeline may not hold. Sealed, where the server has a key. */
  brief?: string;
}

/** What one release leaves for the next. */
export interface PauseRecord {
  version: 1;
  reason: "update";
  /** Of the first pause. */
  paused_at: string;
  /** The release that is being installed. */
  to?: string | undefined;
  runs: PausedRun[];
  /** The tasks that were still running when the waiting ended. */
  interrupted: string[];
  counts: UpdateBusyCounts;
}

export const PAUSE_FORM: JsonFileForm<PauseRecord | null> = {
  initial: null,
  parse: (json) => (json === null ? null : readRecord(json)),
};

function readRecord(json: unknown): PauseRecord {
  if (!isRecord(json) || json.version !== 1 || typeof json.paused_at !== "string")
    throw new Error("not a pause record");
  const { paused_at, to, runs, interrupted } = json;
  const counts = isRecord(json.counts) ? json.counts : {};
  const count = (value: unknown): number => (isCount(value) ? value : 0);
  return {
    version: 1,
    reason: "update",
    paused_at,
    ...(typeof to === "string" && { to }),
    runs: Array.isArray(runs) ? runs.filter(isPausedRun) : [],
    interrupted: Array.isArray(interrupted) ? interrupted.filter((id) => typeof id === "string") : [],
    counts: { output: count(counts.output), background: count(counts.background), scheduled: count(counts.scheduled) },
  };
}

function isPausedRun(run: unknown): run is PausedRun {
  if (!isRecord(run) || typeof run.run_id !== "string" || typeof run.workspace_id !== "string") return false;
  return run.brief === undefined || typeof run.brief === "string";
}
