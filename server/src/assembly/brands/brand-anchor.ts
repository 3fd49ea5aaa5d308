import { OWNER_ROLE_ID, type Assignment } from "@plenvaro/roles";
import type { BrandAnchor } from "../brand.ts";
import type { Server } from "../server.ts";

/** An owner of the brand, the server's own if they are one; failing that, the server's owner in any role. */
export function brandAnchor(
  { startup, roles }: Pick<Server, "startup" | "roles">,
  workspace_id: string,
): BrandAnchor | undefined {
  const live = roles.assignments.listByWorkspace(workspace_id);
  const owning = live.filter(({ role_id }) => role_id === OWNER_ROLE_ID);
  const isServerOwners = ({ person_id }: Assignment): boolean => person_id === startup.person_id;
  const assignment =
    live.find(({ id }) => id === startup.assignment.id) ??
    owning.find(isServerOwners) ??
    owning[0] ??
    live.find(isServerOwners);
  return assignment && { person_id: assignment.person_id, assignment };
}
