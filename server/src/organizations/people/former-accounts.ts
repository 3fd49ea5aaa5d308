import type { Server } from "../../assembly/server.ts";

type Identity = Server["identity"];

export function hasLeft(identity: Identity, workspace_id: string, person_id: string): boolean {
  const wasMember = identity.members(workspace_id).some((member) => member.person_id === person_id);
  return wasMember && !identity.activeMembership(workspace_id, person_id);
}

/**
 * Somebody who has left everything has no way to sign in, so nothing could prove that a link is in their hands and not
 * the inviter's. They return under a new account. The former one, with its matters, chats and memory, gives up the address.
 */
export function releaseFormerAddress(identity: Identity, email: string): void {
  const person = identity.personByEmail(email);
  if (!person || identity.workspacesOf(person.id).length + identity.organizationsOf(person.id).length > 0) return;
  if (!identity.listWorkspaces().some(({ id }) => hasLeft(identity, id, person.id))) return;
  identity.changePersonEmail(person.id, `${person.email}.${person.id}.invalid`);
}
