/*
 * Reads a role together with its number of holders, and gives a brand its own copy of a role. Both
 * start from the chart's lookup and end in `detailOf`, so a fresh copy is answered in the same
 * shape as other roles.
 */
import type { RoleDetailView } from "@plenvaro/api";
import type { RoleDefinition } from "@plenvaro/roles";
import { roleFromDocument } from "@plenvaro/roles/documents";
import type { Acting, OrgContext } from "../org-context.ts";

export interface RoleOperations {
  detailOf(role_id: string): RoleDetailView;
  /** Gives the brand a role of its own, which no other brand sees. */
  copyRole(by: Acting, input: { from: string; name?: string }): RoleDetailView;
}

export function roleOperations({ brand, chart, emit }: OrgContext): RoleOperations {
  const { roles, assignments } = brand.server.roles;

  function detailOf(role_id: string): RoleDetailView {
    const role = chart.requireRole(role_id);
    const held = assignments.listByRole(role.id, { workspace_id: brand.id });
    // Counts people, not assignments: somebody with two assignments of this role is one holder.
    const holders = new Set(held.map(({ person_id }) => person_id)).size;
    return { ...role, custom: role.source === "custom", holders };
  }

  return {
    detailOf,

    copyRole(by, { from, name }) {
      const original = chart.requireRole(from);
      const copy: RoleDefinition = {
        ...original,
        id: roles.freeCopyId(original.id),
        version: "1.0.0",
        source: "custom",
        name: { zh: name ?? `${original.name.zh}（本公司）`, en: name ?? `${original.name.en} (custom)` },
      };
      roles.putCopy(brand.id, roleFromDocument(copy, `org:copy:${copy.id}`));
      emit(by, "role.copied", { from, role_id: copy.id });
      // Looks the copy up in the chart, so it has to be stored by now.
      return detailOf(copy.id);
    },
  };
}
