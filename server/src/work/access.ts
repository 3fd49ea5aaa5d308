import type { Actor } from "@plenvaro/contracts";
import { OWNER_ROLE_ID } from "@plenvaro/roles";
import { WorkError, type Matter, type Viewer } from "@plenvaro/work";
import type { Brand } from "../assembly/brand.ts";

/** What a person sees doesn't depend on the assignment that they act for just now. */
export function viewerOf({ id: workspace_id, server }: Brand, { person_id }: Pick<Actor, "person_id">): Viewer {
  const { assignments } = server.roles;
  const own = assignments.listByPerson(person_id, { workspace_id });
  const viewer = { person_id, position_ids: own.map(({ id }) => id) };
  if (!own.some(({ role_id }) => role_id === OWNER_ROLE_ID)) return viewer;
  return { ...viewer, held_position_ids: assignments.listByWorkspace(workspace_id).map(({ id }) => id) };
}

/** A matter runs only under a live assignment of the acting person, in this brand. */
export function actingUnder(
  { id: workspace_id, server }: Brand,
  { person_id, assignment_id }: Pick<Actor, "person_id" | "assignment_id">,
): Required<Actor> {
  const assignment = assignment_id === undefined ? undefined : server.roles.assignments.get(assignment_id);
  if (assignment?.person_id !== person_id || assignment.workspace_id !== workspace_id || assignment.revoked_at) {
    throw new WorkError("forbidden", "只能用自己在任的岗位让 AI 做事");
  }
  return { workspace_id, person_id, assignment_id: assignment.id, role_id: assignment.role_id };
}

/** Whoever is offered a matter may look at it, but it isn't theirs to change until they accept. */
export function changeableBy({ person_id }: Actor, matter: Matter): Matter {
  if (matter.handoff?.state !== "offered" || matter.handoff.to !== person_id) return matter;
  throw new WorkError("forbidden", "先接下这件事，才能改它");
}
