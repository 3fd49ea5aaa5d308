import type { Actor } from "@plenvaro/contracts";
import { isWorkspaceBaseRole } from "@plenvaro/roles";
import type { Brand } from "../assembly/brand.ts";

/**
 * Serves every person of the brand once, since plans and reviews are a person's: under a position of theirs, where they
 * have one. A failure for one of them is thrown when the others have been served.
 */
export async function forEachHolder<Result>(
  brand: Brand,
  serve: (holder: Required<Actor>) => Promise<Result>,
): Promise<Result[]> {
  const { id: workspace_id, server } = brand;
  const results: Result[] = [];
  const failures: unknown[] = [];
  for (const [person_id, held] of Map.groupBy(
    server.roles.assignments.listByWorkspace(workspace_id),
    (one) => one.person_id,
  )) {
    const position = held.find(({ role_id }) => !isWorkspaceBaseRole(role_id)) ?? held[0];
    if (!position) continue;
    const holder = { workspace_id, person_id, assignment_id: position.id, role_id: position.role_id };
    await serve(holder).then(
      (result) => results.push(result),
      (error: unknown) => failures.push(error),
    );
  }
  if (failures.length > 0) throw failures[0];
  return results;
}
