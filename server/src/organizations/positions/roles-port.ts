/*
 * Lists a workspace's roles, each with the number of people who hold it. The assignments are read
 * once and grouped by role, which saves a lookup per role.
 */
import type { RolesPort, RoleView } from "@plenvaro/api";
import type { Assignment, RoleDefinition, RoleStore } from "@plenvaro/roles";

export function createRolesPort({ roles, assignments }: RoleStore): RolesPort {
  return {
    list({ workspace_id }) {
      const held = Map.groupBy(assignments.listByWorkspace(workspace_id), ({ role_id }) => role_id);
      // A role without assignments has no group, and the empty list gives it 0 holders.
      return roles.list(workspace_id).map((role) => viewOf(role, held.get(role.id) ?? []));
    },
  };
}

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
