import type { RecorderStore } from "../../runs/recorder/recorder-store.ts";
import type { FireLog } from "../fires/fire-records.ts";
import type { Streak } from "./findings.ts";

export type RunStore = Pick<RecorderStore, "getRun" | "callsOf" | "incidentsOf">;

/** "empty": it finished, but none of its calls really worked, or it only claimed to have done something. */
export type RunVerdict = "good" | "empty" | "failed" | "unknown";

export function judgeRun(store: RunStore, run_id: string): RunVerdict {
  const outcome = store.getRun(run_id)?.outcome;
  if (outcome === undefined || outcome === "running" || outcome === "cancelled") return "unknown";
  if (outcome === "failed" || outcome === "budget_exhausted") return "failed";
  const calls = store.callsOf(run_id);
  if (calls.some(({ status, error_kind }) => status === "ok" && error_kind !== "soft_failure")) return "good";
  return calls.length > 0 || unresolvedSayDo(store, run_id) > 0 ? "empty" : "good";
}

/** Claims without a deed that the run's own check neither made good nor took back. */
export function unresolvedSayDo(store: RunStore, run_id: string): number {
  const incidents = store.incidentsOf(run_id);
  const mismatches = incidents.filter(({ kind }) => kind === "say_do_mismatch");
  const resolved = incidents.filter(
    (incident) =>
      incident.kind === "say_do_selfcheck" && ["recovered", "retracted"].includes(incident.self_check.outcome),
  );
  return Math.max(0, mismatches.length - resolved.length);
}

/** Nothing unless each of the last `n` fires is known to have gone wrong. */
export function streakOf(
  { fireLog, harness }: { fireLog: Pick<FireLog, "recent">; harness: RunStore },
  task_id: string,
  n: number,
): Streak | undefined {
  const fires = fireLog.recent(task_id, n);
  const verdicts = fires.map((fire) => (fire.outcome === "failed" ? "failed" : judgeRun(harness, fire.run_id)));
  const countOf = (wanted: RunVerdict): number => verdicts.filter((verdict) => verdict === wanted).length;
  const [failed, empty] = [countOf("failed"), countOf("empty")];
  if (failed + empty < n) return undefined;
  if (empty > 0) return { kind: "empty", detail: `${failed} 次失败、${empty} 次跑了却没做成事` };
  const [newest] = fires;
  return { kind: "failed", detail: `最近一次的错：${(newest?.outcome === "failed" && newest.error) || "运行失败"}` };
}
