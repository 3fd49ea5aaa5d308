import type { EventEnvelope } from "@plenvaro/contracts";
import { membersOf } from "@plenvaro/contracts/cards";
import { openRecordText, sealRecordText } from "@plenvaro/core";
import type { Server } from "../assembly/server.ts";
import { runs } from "../runs/feature.ts";
import { RUN_ENDS } from "../runs/index.ts";
import { work } from "../work/feature.ts";
import type { PausedRun } from "./pause-record.ts";

const GO_ON = "这件事刚才因为更新暂停了，请接着做完。已经做过的不要再做一遍。";

/** Of all brands. */
export function liveRuns({ brands, atRest: { key } }: Server): { title: string; run: PausedRun }[] {
  return brands.ids().flatMap((workspace_id) => {
    const brand = brands.peek(workspace_id);
    return (brand?.peek(runs)?.active() ?? []).map(({ run_id, matter_id, brief, isBySystem }) => ({
      title: brand?.peek(work)?.work.getMatter(matter_id)?.title ?? matter_id,
      run: { run_id, workspace_id, ...(isBySystem && { brief: key ? sealRecordText(key, run_id, brief) : brief }) },
    }));
  });
}

export async function pauseRun({ brands }: Server, { workspace_id, run_id }: PausedRun): Promise<void> {
  await brands.peek(workspace_id)?.peek(runs)?.pauseRun(run_id);
}

/**
 * Logs the pause of the runs that the restart cut off before they had wound down. It has to come before the repair of
 * stuck runs, which would tell their matters that they have failed.
 */
export function logMissingPauses(server: Server, paused: readonly PausedRun[]): void {
  for (const run of paused) {
    const last = lastEventOf(server, run);
    if (last?.type !== "run.started") continue;
    const { actor, subject, correlation } = last;
    const { events } = server.brands.forWorkspace(run.workspace_id);
    events.append({ type: "run.cancelled", actor, subject, correlation, payload: { reason: "paused" } });
  }
}

/** A run that ended by itself after all isn't resumed, nor one whose matter has had another run since. */
export async function resumeRuns(server: Server, paused: readonly PausedRun[]) {
  // One may still be winding down.
  await Promise.all(paused.map((run) => pauseRun(server, run)));
  const waiting = paused.flatMap((run) => {
    const last = lastEventOf(server, run);
    return last && isWaiting(server, last) ? [{ run, last }] : [];
  });
  const outcome = { runs: 0, failed: 0 };
  for (const { run, last } of waiting) {
    try {
      await resume(server, run, last);
      outcome.runs += 1;
    } catch (error) {
      server.report(`resuming the run ${run.run_id}`, error);
      outcome.failed += 1;
    }
  }
  return outcome;
}

function lastEventOf({ eventLog }: Server, { workspace_id, run_id }: PausedRun): EventEnvelope | undefined {
  return eventLog.readSync({ workspace_id, run_id, types: ["run.started", ...RUN_ENDS] }).at(-1);
}

function isWaiting({ eventLog }: Server, { id, type, workspace_id, payload, correlation }: EventEnvelope): boolean {
  if (type !== "run.cancelled" || membersOf(payload).reason !== "paused") return false;
  const later = eventLog.readSync({ workspace_id, types: ["run.started"], since: id });
  return !later.some((started) => started.correlation.work_item_id === correlation.work_item_id);
}

/** Through `Work`, which checks again that the assignment is live. */
async function resume(server: Server, run: PausedRun, { actor, correlation }: EventEnvelope): Promise<void> {
  const matters = (await server.brands.forWorkspace(run.workspace_id).use(work)).work;
  const [matter_id = "", assignment_id] = [correlation.work_item_id, actor.id];
  const person_id = server.roles.assignments.get(assignment_id)?.person_id ?? "";
  try {
    await matters.run(matter_id, { person_id, assignment_id, brief: briefOf(server, run) });
  } catch (error) {
    // The pause said nothing to the matter, which would look busy for ever.
    const text = "更新前暂停的运行没能接着做，请再说一次。";
    matters.appendEvent(matter_id, { kind: "status", text, actor: { kind: "system", id: "upkeep" } });
    throw error;
  }
}

function briefOf({ atRest: { key } }: Server, { run_id, brief = "" }: PausedRun): string {
  const original = (key ? openRecordText(key, run_id, brief) : brief) ?? "";
  return original.endsWith(GO_ON) ? original : `${original}\n\n${GO_ON}`.trimStart();
}
