/*
 * Lists the roles that a workspace may see, each with the number of people who hold it. `copies`
 * decides what is visible, and the workspace's assignments, grouped by role, supply the counts.
 */
import type { RolesPort, RoleView } from "@plenvaro/api";
import type { Assignment, RoleDefinition, RoleStore } from "@plenvaro/roles";
import type { RoleCopies } from "./chart/role-copies.ts";

export function createRolesPort({ roles, assignments }: RoleStore, copies: RoleCopies): RolesPort {
  return {
    list({ workspace_id }) {
      const held = Map.groupBy(assignments.listByWorkspace(workspace_id), ({ role_id }) => role_id);
      // `list` gets no workspace here, so this filter is what fits the roles to the one that
      // asked.
      const visible = roles.list().filter(({ id }) => copies.isVisible(workspace_id, id));
      return visible.map((role) => viewOf(role, held.get(role.id) ?? []));
    },
  };
}

/**
 * Somebody with three assignments of the role adds 1 to `holders`.
 */
function viewOf(role: RoleDefinition, held: readonly Assignment[]): RoleView {
  const { id, version, name, description, domain, status, scopes } = role;
  return {
    id,
    version,
    name,
    description,
    domain,
    ...(status && { status }),
    scopes,
    actions: role.actions.map((action) => ({
      id: action.id,
      risk_class: action.risk_class,
      route_to: action.route_to,
    })),
    holders: new Set(held.map(({ person_id }) => person_id)).size,
  };
}
