/*
 * Halts running work ahead of an update and sets it going again, in the same process or after a
 * restart. A pause notes runs and tasks in a record, holds the schedule, pauses the runs and gives
 * tasks a short while to end. Both ways of resuming read that record, lift the hold, take the runs
 * up and clear the record. The record outlives the process, and a promise chain keeps two of these
 * steps from working on it at once.
 */
import type { UpdatePausePort, UpdateResumeSummary } from "@plenvaro/api/routes/upkeep/update-pause";
import type { Clock, JsonFile } from "@plenvaro/core";
import type { Report } from "../assembly/server.ts";
import { classifyBusy } from "./busy.ts";
import type { PausedRun, PauseRecord } from "./pause-record.ts";
import type { ScheduledWork } from "./scheduled-work.ts";

export interface UpdatePauseDeps {
  runs: () => { title: string; run: PausedRun }[];
  pauseRun: (run: PausedRun) => Promise<unknown>;
  resumeRuns: (runs: readonly PausedRun[]) => Promise<Pick<UpdateResumeSummary, "runs" | "failed">>;
  schedule: () => ScheduledWork | undefined;
  record: JsonFile<PauseRecord | null>;
  clock: Clock;
  sleep: (ms: number) => Promise<unknown>;
  log: (message: string, fields: object) => void;
  report: Report;
}

export interface UpdatePause extends UpdatePausePort {
  /** Takes up what the release before has paused, and the scheduled work that the restart cost. */
  resumeAfterRestart(): Promise<UpdateResumeSummary>;
}

const SETTLE_MS = 10_000;
const POLL_MS = 250;

export function createUpdatePause(deps: UpdatePauseDeps): UpdatePause {
  const { record, clock, schedule } = deps;
  const tasks = async () => (await schedule()?.tasks()) ?? [];
  const runningTasks = async () => (await tasks()).filter(({ isRunning }) => isRunning).map(({ id }) => id);
  const busy = async () => classifyBusy({ tasks: await tasks(), runs: deps.runs(), nowMs: Date.parse(clock.now()) });

  // The shell may give up on a pause and resume while that still waits.
  let latest: Promise<unknown> = Promise.resolve();
  // The step follows a failure as well as a success, so a pause that threw doesn't block the
  // resume behind it. The caller still gets its own step's failure.
  const inTurn = <Result>(step: () => Promise<Result>): Promise<Result> => {
    const turn = latest.then(step, step);
    latest = turn;
    return turn;
  };

  async function pause(to: string | undefined) {
    const { counts } = await busy();
    const [earlier, running] = [record.read(), await runningTasks()];
    const live = deps.runs().map(({ run }) => run);
    const known = new Set(earlier?.runs.map(({ run_id }) => run_id));
    // Both writes merge with `earlier`, read before the first of them. With runs A and B recorded
    // and B and C live, the record holds A, B and C. The first `paused_at` stays.
    const keep = (interrupted: string[]): void =>
      record.write({
        version: 1,
        reason: "update",
        paused_at: record.read()?.paused_at ?? clock.now(),
        to: to ?? earlier?.to,
        runs: [...(earlier?.runs ?? []), ...live.filter(({ run_id }) => !known.has(run_id))],
        interrupted: [...new Set([...(earlier?.interrupted ?? []), ...interrupted])],
        counts,
      });
    // Before anything is stopped: a kill during the waiting must not lose the runs.
    keep(running);
    schedule()?.hold(true);
    const pauseOne = (run: PausedRun) =>
      deps.pauseRun(run).catch((error: unknown) => deps.report(`暂停运行没成：${run.run_id}`, error));
    await Promise.all(live.map(pauseOne));
    // This replaces the task list of the first write: with a and b running at the start and b
    // ending in time, only a is added as interrupted.
    keep(await unsettledTasks());
    deps.log("因更新暂停全部", { ...counts, interrupted: record.read()?.interrupted.length });
    return { paused: counts };
  }

  async function unsettledTasks(): Promise<string[]> {
    let running = await runningTasks();
    // At most 40 polls of 250 ms; with nothing running it returns without sleeping.
    for (let waited = 0; running.length > 0 && waited < SETTLE_MS; waited += POLL_MS) {
      await deps.sleep(POLL_MS);
      running = await runningTasks();
    }
    return running;
  }

  /** The record goes last, so that a kill meanwhile leaves the rest to the next start. */
  async function takeUp(catchUp?: (paused: PauseRecord) => ReturnType<ScheduledWork["catchUp"]> | undefined) {
    const paused = record.read();
    schedule()?.hold(false);
    const resumed = await deps.resumeRuns(paused?.runs ?? []);
    const redone = paused && (await catchUp?.(paused));
    if (paused) record.write(null);
    return { at: clock.now(), ...resumed, reran: 0, caught_up: 0, ...redone };
  }

  return {
    async readiness() {
      const view = await busy();
      return { idle: view.items.length === 0, ...view };
    },
    pause: ({ to }) => inTurn(() => pause(to)),
    async resume() {
      // Without a catch-up the interrupted tasks are not redone, and the summary's `reran` and
      // `caught_up` stay 0.
      const summary = await inTurn(() => takeUp());
      deps.log("没重启，暂停的放开了", summary);
      return summary;
    },
    resumeAfterRestart: () => inTurn(() => takeUp((paused) => schedule()?.catchUp(paused))),
  };
}
