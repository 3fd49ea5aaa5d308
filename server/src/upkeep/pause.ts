/*
 * Connects the update pause to a server: it supplies the runs, the scheduler, the record file and
 * the clock, and hooks the resumption into the start.
 */
import { rmSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import type { Server } from "../assembly/server.ts";
import type { UpkeepSlots } from "./feature.ts";
import { PAUSE_FILE, PAUSE_FORM } from "./pause-record.ts";
import { liveRuns, logMissingPauses, pauseRun, resumeRuns } from "./paused-runs.ts";
import { createUpdatePause, type UpdatePause } from "./update-pause.ts";

/** The start and the routes share one, so that their steps take turns. */
const pauses = new WeakMap<UpkeepSlots, UpdatePause>();

export function updatePauseOf(server: Server, slots: UpkeepSlots): UpdatePause {
  const file = server.openJsonFile(PAUSE_FILE, PAUSE_FORM);
  // Keyed by the slots object, so callers must pass the same one to share a pause. The callback
  // runs only for the first of them.
  return pauses.getOrInsertComputed(slots, () =>
    createUpdatePause({
      runs: () => liveRuns(server),
      pauseRun: (run) => pauseRun(server, run),
      resumeRuns: (runs) => resumeRuns(server, runs),
      // Looked up at each call, because a later feature may fill the slot after this pause was
      // created.
      schedule: () => slots.schedule,
      record: {
        read: () => file.read(),
        write(record) {
          file.write(record);
          // Without `force` this throws when the file is missing, so the write of null goes first.
          if (!record) rmSync(server.pathOf(PAUSE_FILE));
        },
      },
      clock: server.clock,
      sleep,
      log: (message, fields) => void process.stdout.write(`[plenvaro] ${message} ${JSON.stringify(fields)}\n`),
      report: server.report,
    }),
  );
}

/** For a start that finds a pause record. */
export function resumeAtStart(server: Server, slots: UpkeepSlots): void {
  logMissingPauses(server, server.openJsonFile(PAUSE_FILE, PAUSE_FORM).read()?.runs ?? []);
  // The missing pauses are logged at once, during the start, but runs are resumed only when the
  // server listens.
  server.onListening(() => {
    const resuming = updatePauseOf(server, slots)
      .resumeAfterRestart()
      .catch((error: unknown) => server.report("resuming after an update", error));
    // Hands the stop the resumption that may still be under way. Its errors were caught above, so
    // a failed one is reported and doesn't reject here.
    server.onStop(() => resuming);
  });
}
