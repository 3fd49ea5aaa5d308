import type { Assignment, RoleStore } from "@plenvaro/roles";
import type { Alias, Carried, JoinRecord } from "./join-store.ts";

/**
 * What the person looked after under a role in their own workspace, they go on looking after under the same role in
 * the company. A join grants no role, and leaves their own assignments as they are.
 */
export function rangesToCarry({ assignments }: RoleStore, join: JoinRecord, aliases: readonly Alias[]): Carried[] {
  const { person_id, source_workspace_id } = join.payload;
  const own = assignments.listByPerson(person_id, { workspace_id: source_workspace_id });
  return assignments.listByPerson(person_id, { workspace_id: join.workspace_id }).flatMap((held) => {
    const counterparts = own.filter(({ role_id }) => role_id === held.role_id);
    const missing = (wanted: Alias["kind"]) =>
      aliases
        .filter(({ kind, from }) => kind === wanted && counterparts.some((one) => holds(one, kind, from)))
        .filter(({ kind, to }) => !holds(held, kind, to))
        .map(({ to }) => to);
    const [range_groups, product_lines] = [missing("range_group"), missing("product_line")];
    return range_groups.length + product_lines.length > 0
      ? { assignment_id: held.id, range_groups, product_lines }
      : [];
  });
}

export function carry({ assignments }: RoleStore, carried: readonly Carried[]): void {
  for (const { assignment_id, range_groups, product_lines } of carried) {
    const held = assignments.require(assignment_id);
    if (held.revoked_at !== undefined) continue;
    assignments.update(assignment_id, {
      ranges: [...held.ranges, ...product_lines.map((id) => ({ kind: "product_line", id }))],
      range_groups: [...new Set([...(held.range_groups ?? []), ...range_groups])],
    });
  }
}

/** Takes back only what the join added. Gives the number of assignments that it changed. */
export function carryBack({ assignments }: RoleStore, carried: readonly Carried[]): number {
  const live = carried.filter(({ assignment_id }) => assignments.require(assignment_id).revoked_at === undefined);
  for (const { assignment_id, range_groups, product_lines } of live) {
    const held = assignments.require(assignment_id);
    assignments.update(assignment_id, {
      ranges: held.ranges.filter(({ kind, id }) => kind !== "product_line" || !product_lines.includes(id)),
      range_groups: (held.range_groups ?? []).filter((id) => !range_groups.includes(id)),
    });
  }
  return live.length;
}

function holds({ ranges, range_groups = [] }: Assignment, kind: Alias["kind"], id: string): boolean {
  return kind === "range_group" ? range_groups.includes(id) : ranges.some((one) => one.kind === kind && one.id === id);
}
