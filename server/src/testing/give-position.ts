import { organizations } from "../organizations/feature.ts";
import { Person, type Caller } from "./client.ts";
import type { InProcessServer } from "./in-process.ts";

/**
 * Gives a member a position of their brand, with the whole brand as its range. The answer is the same person, acting
 * under the position's first duty.
 */
export async function givePosition(server: InProcessServer, person: Caller, position_id: string): Promise<Person> {
  const { person_id, workspace_id, token } = person;
  const org = await server.inside.brands.forWorkspace(workspace_id).use(organizations);
  const ranges = [{ kind: "brand", id: workspace_id }];
  const [first] = org.grantPosition({ person_id, position_id, ranges, granted_by: server.owner.person_id });
  const assignment_id = first?.id ?? person.assignment_id;
  return new Person(() => server.url, { person_id, workspace_id, token, assignment_id });
}
