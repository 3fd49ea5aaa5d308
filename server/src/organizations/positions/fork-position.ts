import { createHash } from "node:crypto";
import { canonicalJson, type JsonObject } from "@plenvaro/contracts";
import { loadBundledPositions, type PositionDuty } from "@plenvaro/roles";
import type { OrgChart } from "../chart/org-chart.ts";
import type { Position } from "../chart/position.ts";
import type { Acting, OrgContext } from "../org-context.ts";

export interface Fork {
  row: Position;
  moved_assignments: number;
  moved_matters: number;
  memory_copied: number;
}

export function positionIdOf(seed: JsonObject): string {
  return `pos-${createHash("sha256").update(canonicalJson(seed)).digest("hex").slice(0, 8)}`;
}

/** Makes a packaged position the brand's own, under a new id. One that it made itself is given back as it is. */
export async function forkPosition(context: OrgContext, by: Acting, position: Position, name?: string): Promise<Fork> {
  if (position.source === "custom") return { row: position, moved_assignments: 0, moved_matters: 0, memory_copied: 0 };
  const { brand, reshape } = context;
  const fork = storeFork(context, by, position, name);
  // What other features keep by position follows. Meanwhile the template's id already leads to the fork.
  const move = { from: position.id, to: fork.row.id };
  const moved_matters = (await reshape.retargetMatters?.(brand.id, move)) ?? 0;
  await reshape.moveSkillLayers?.(brand.id, move);
  const memory_copied = (await reshape.copyTemplateMemory?.(brand.id, move)) ?? 0;
  return { ...fork, moved_matters, memory_copied };
}

/** The holders move in the commit that stores the fork. */
function storeFork(
  { chart, store, brand, emit }: OrgContext,
  by: Acting,
  template: Position,
  name: string | undefined,
): Pick<Fork, "row" | "moved_assignments"> {
  const zh = name ?? template.name.zh;
  const icon = template.icon ?? loadBundledPositions().find(({ id }) => id === template.id)?.icon;
  const { supervisor_person_id, split_heirs_done } = template;
  const row: Position = {
    id: newPositionId(chart, { fork: template.id, name: zh, at: brand.clock.now() }),
    version: "1.0.0",
    name: { zh, en: name ?? template.name.en },
    roles: dutiesInUse(chart, template),
    source: "custom",
    from_template: template.id,
    ...(icon && { icon }),
    ...(supervisor_person_id && { supervisor_person_id }),
    ...(split_heirs_done && { split_heirs_done }),
  };
  const moved_assignments = store.transaction(() => {
    store.putPosition(row);
    // The supervisor goes along. On the hidden template nobody would clear the entry when they leave.
    const { supervisor_person_id: _moved, ...unsupervised } = template;
    store.putPosition(unsupervised);
    return store.placements.move(template.id, row.id);
  });
  emit(by, "position.created", { position_id: row.id, from_template: template.id });
  return { row, moved_assignments };
}

function newPositionId(chart: OrgChart, seed: JsonObject): string {
  for (let attempt = 0; ; attempt++) {
    const id = positionIdOf({ ...seed, attempt });
    if (!chart.positionOf(id)) return id;
  }
}

function dutiesInUse(chart: OrgChart, { roles }: Position): PositionDuty[] {
  return roles.filter(({ role }) => {
    const definition = chart.roleOf(role);
    return definition !== undefined && definition.status !== "planned";
  });
}
