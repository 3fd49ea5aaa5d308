import type { Viewer } from "@plenvaro/api/routes/cloud/team-link";

export const INBOX_PRESENCE_TTL_MS = 45_000;

/** Who in one brand has which item open, so that two people don't answer the same customer. Only in memory. */
export class TeamPresence {
  private readonly byPerson = new Map<string, { name: string; item: string; at: number }>();

  /** An `item` of null says that the person has nothing open any more. */
  beat({ person_id, name }: Viewer, item: string | null, now: number): void {
    if (item === null) this.byPerson.delete(person_id);
    else this.byPerson.set(person_id, { name, item, at: now });
  }

  /** By item. */
  viewers(except: string, now: number): Map<string, Viewer[]> {
    const byItem = new Map<string, Viewer[]>();
    for (const [person_id, { name, item, at }] of this.byPerson) {
      if (now - at > INBOX_PRESENCE_TTL_MS) this.byPerson.delete(person_id);
      else if (person_id !== except) byItem.getOrInsert(item, []).push({ person_id, name });
    }
    return byItem;
  }
}
