import type { Actor } from "@plenvaro/contracts";

interface Team {
  /** "solo", or one of the modes in which people share an inbox. */
  mode: string;
  members: { person_id: string; name: string }[];
}

export interface TeamInboxPort {
  team(actor: Actor): Team | Promise<Team>;
}

export interface InboxTeam extends Team {
  me: string;
  /** Nothing for the caller: their own rows need no name. */
  nameOf(this: void, person_id: string): string | undefined;
}

/** Nothing where the inbox is one person's. */
export async function inboxTeamOf(deps: { teamInbox?: TeamInboxPort }, actor: Actor): Promise<InboxTeam | undefined> {
  // The team only adds names to the rows, so an inbox without it is better than none.
  const team = await Promise.try(() => deps.teamInbox?.team(actor)).catch(() => undefined);
  if (!team || team.mode === "solo") return undefined;
  const me = actor.person_id;
  const members = team.members.map(({ person_id, name }) => ({ person_id, name }));
  const nameOf = (id: string) => (id === me ? undefined : members.find(({ person_id }) => person_id === id)?.name);
  return { mode: team.mode, me, members, nameOf };
}
