/*
 * Tests whether a scheduler's beat gets slower with the number of tasks when none is due.
 * `idleBeat` fills one scheduler with 10 tasks and one with 10,000, then runs the same number of
 * beats on each. The clock stands still at `NOW`, so the schedulers stay the same from round to
 * round.
 */
import { randomBytes } from "node:crypto";
import { createScheduler, MemoryScheduleStore, type Scheduler } from "@plenvaro/schedule/scheduling";
import type { Measure, Race } from "../measure.ts";

const NOW = "2026-03-02T02:00:00.000Z";
const BEATS = 2_000;

function schedulerWith(tasks: number): Scheduler {
  const store = new MemoryScheduleStore({ atRestKey: randomBytes(32) });
  const scheduler = createScheduler({ store, clock: { now: () => NOW }, emit: () => undefined, report: console.error });
  for (let index = 0; index < tasks; index += 1) {
    const whose = { workspace_id: `ws_${index % 10}`, owner: "owner", role_id: "role", assignment_id: "asg" };
    // Intervals grow from one minute for the first task to 10,000 minutes for the last.
    scheduler.schedule({ ...whose, created_by: "user", trigger: { kind: "interval", every_ms: 60_000 * (index + 1) } });
  }
  return scheduler;
}

function idleBeat(): Race {
  const [small, large] = [schedulerWith(10), schedulerWith(10_000)];
  const beat = async (scheduler: Scheduler): Promise<void> => {
    for (let round = 0; round < BEATS; round += 1) {
      // A task that ran would add its own work to the time, so the beat insists on an empty
      // result.
      if ((await scheduler.runDue(NOW)).length > 0) throw new Error("Something was due.");
    }
  };
  return {
    floor: () => beat(small),
    work: () => beat(large),
    end() {
      small.store.file.close();
      large.store.file.close();
    },
  };
}

export const measures: Measure[] = [
  { name: "a beat with nothing due, with 10,000 tasks against 10", limit: 2, prepare: idleBeat },
];
