import manifest from "../../../package.json" with { type: "json" };
import { defineFeature, type Feature, type Listener } from "../../assembly/feature.ts";
import { RECORDER_FILE, RECORDER_MIGRATIONS } from "./migrations.ts";
import type { RecorderStore } from "./recorder-store.ts";

export interface Recorder {
  store: RecorderStore;
  /** Files what the log holds of a run by now. What was filed before is not filed again. */
  recordRun(run_id: string): void;
}

// Listeners of different types keep no order among themselves, so a run's events are read together, in theirs.
const record: Listener<Recorder> = (module, { correlation: { run_id } }) => run_id && module.recordRun(run_id);

/** Files what runs did. It listens to the log, so it never holds up a run and misses nothing in a kill. */
export const recorder: Feature<Recorder> = defineFeature({
  name: "recorder",
  files: { [RECORDER_FILE]: { of: "brand", migrations: RECORDER_MIGRATIONS } },
  async install(brand): Promise<Recorder> {
    const { RecorderStore } = await import("./recorder-store.ts");
    const { createHarnessRecorder } = await import("./recorder.ts");
    const { roles, report } = brand.server;
    const store = new RecorderStore(brand.openStore(RECORDER_FILE));
    const intake = createHarnessRecorder({
      store,
      report,
      now: () => brand.clock.now(),
      app_version: manifest.version,
      roleOf: (assignment_id) => roles.assignments.get(assignment_id)?.role_id,
    });
    const recordRun = (run_id: string): void =>
      store.transaction(() => {
        for (const event of brand.events.read({ run_id })) intake.onEvent(event);
      });
    return { store, recordRun };
  },
  listeners: { "run.started": record, "run.completed": record, "run.failed": record, "run.cancelled": record },
});
