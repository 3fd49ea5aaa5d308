/*
 * Checks a list of tasks as it would stand once a candidate joins it or replaces the task with its
 * id. Deleted tasks are dropped first, then each remaining task has its blockers checked, and last
 * a depth-first walk looks for circles. The first fault found is thrown with its kind in
 * `violation`.
 */
import type { TeamTask, TeamTaskId } from "./task.ts";

export class TeamTaskGraphError extends Error {
  override readonly name = "TeamTaskGraphError";
  readonly violation: "cycle" | "duplicate" | "missing";

  constructor(message: string, violation: TeamTaskGraphError["violation"]) {
    super(message);
    this.violation = violation;
  }
}

type TaskTable = ReadonlyMap<TeamTaskId, TeamTask>;

/** Throws unless the tasks, with the candidate among them, wait only for tasks that exist, and not in a circle. */
export function assertTaskGraphCandidate(current: readonly TeamTask[], candidate: TeamTask): void {
  // The candidate comes last, so it wins over an older task with the same id.
  const table = new Map([...current, candidate].map((task) => [task.id, task]));
  for (const task of table.values()) if (task.status === "deleted") table.delete(task.id);
  for (const task of table.values()) assertBlockers(table, task);
  assertAcyclic(table);
}

function assertBlockers(table: TaskTable, { id, blockedBy }: TeamTask): void {
  const seen = new Set<TeamTaskId>();
  for (const blocker of blockedBy) {
    if (blocker === id) throw new TeamTaskGraphError(`team task "${id}" cannot block itself`, "cycle");
    if (seen.has(blocker)) throw new TeamTaskGraphError(`team task "${id}" repeats blocker "${blocker}"`, "duplicate");
    if (!table.has(blocker)) {
      throw new TeamTaskGraphError(`blocker task "${blocker}" for "${id}" is missing or deleted`, "missing");
    }
    seen.add(blocker);
  }
}

function assertAcyclic(table: TaskTable): void {
  const path = new Set<TeamTaskId>();
  const done = new Set<TeamTaskId>();
  const visit = (id: TeamTaskId): void => {
    if (path.has(id)) throw new TeamTaskGraphError(`task dependency cycle includes "${id}"`, "cycle");
    if (done.has(id)) return;
    path.add(id);
    for (const blocker of table.get(id)?.blockedBy ?? []) visit(blocker);
    // Leaves only the current chain in `path`. Otherwise, with 2 and 3 both waiting for 1, the
    // second visit to 1 would pass for a cycle.
    path.delete(id);
    done.add(id);
  };
  for (const id of table.keys()) visit(id);
}
