import type { Actor } from "@plenvaro/contracts";
import type { Brand } from "../assembly/brand.ts";

/**
 * Under which assignment a model is asked about a card for a person: theirs for the card's role, else their first, else
 * the brand's owner's.
 */
export function actingFor(brand: Brand, person_id: string, role_id?: string): Required<Actor> | undefined {
  const workspace_id = brand.id;
  const live = brand.server.roles.assignments
    .listByPerson(person_id, { workspace_id })
    .filter(({ revoked_at }) => !revoked_at);
  const held = live.find((own) => own.role_id === role_id) ?? live[0] ?? brand.anchor()?.assignment;
  return held && { workspace_id, person_id, assignment_id: held.id, role_id: held.role_id };
}
