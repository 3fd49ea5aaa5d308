/*
 * Maps scheduled tasks and workflow instances to catalogue entries of one common shape. A task
 * becomes one entry, whereas instances are folded into one for each definition. The kind prefixes
 * the id, so a task and a definition with equal ids stay apart.
 */
import { triggerKeyOf } from "@plenvaro/api/routes/catalog";
import type { CatalogEntry } from "@plenvaro/catalog/standing";
import { titleOf, type ScheduledTask, type WorkflowInstance } from "@plenvaro/schedule/scheduling";

export function scheduleEntry(task: ScheduledTask): CatalogEntry {
  const { workspace_id, owner, handler, created_at } = task;
  return {
    kind: "schedule",
    id: `schedule:${task.id}`,
    workspace_id,
    title: titleOf(task),
    summary: handler === undefined ? "一条只提醒的定时" : `到点交给「${handler}」做一次`,
    owner,
    layer: "personal",
    used_by_positions: [task.assignment_id],
    last_run_at: task.last_fire_at,
    runs_30d: task.fire_count,
    created_from: task.origin,
    trigger: triggerKeyOf(task.trigger),
    created_at,
  };
}

/** One for each definition. */
export function workflowEntries(instances: readonly WorkflowInstance[]): CatalogEntry[] {
  // The first instance in list order supplies the name, owner, target and creation time. Three
  // instances of one definition yield a single entry that counts 1 + 2 = 3 runs.
  return [...Map.groupBy(instances, ({ def }) => def.id).values()].flatMap(([first, ...later]): CatalogEntry[] => {
    // Grouping makes no empty group, so this only satisfies the type checker.
    if (!first) return [];
    const { workspace_id, definition, subject } = first;
    const id = `workflow:${definition.id}`;
    const updates = later.map(({ updated_at }) => updated_at);
    return [
      {
        kind: "workflow",
        id,
        workspace_id,
        title: definition.name,
        summary: `${definition.steps.length} 步的流程（${definition.version}）`,
        owner: first.role_id ?? "",
        layer: "company",
        used_by_positions: [],
        runs_30d: 1 + later.length,
        last_run_at: updates.sort().at(-1),
        trigger: id,
        target: `${subject.type}:${subject.id}`,
        created_at: first.started_at,
      },
    ];
  });
}
