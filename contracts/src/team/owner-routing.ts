import { DAY_MS } from "../durations.ts";
import { recordOf, recordsOf, textsOf, timeOf } from "../text/lenient.ts";

export interface MemberPresence {
  person_id: string;
  /** A member of whom this isn't known counts as present. */
  last_active_at?: string;
  /** An absence that the member has announced. */
  away_until?: string;
}

export interface OwnerRoutingInput {
  members: readonly MemberPresence[];
  owners: readonly string[];
  fallbackPeople: readonly string[];
  now: string;
  /** A member who wasn't active for longer than this is away. */
  away_days: number;
}

export interface OwnerRouting {
  to: string[];
  /** Those of the owners who are members. */
  owners: string[];
  /** `to` are fallback people. */
  fallback: boolean;
  /** Those of `owners` who are away. */
  away: string[];
}

/** To the owners who are present; else to the fallback people who are; else to the owners all the same. */
export function routeToOwners(input: OwnerRoutingInput): OwnerRouting {
  const given = recordOf(input);
  const awayById = new Map(
    recordsOf(given.members).map((member) => [member.person_id, isAway(member, timeOf(given.now), given.away_days)]),
  );
  const membersAmong = (people: unknown) => [...new Set(textsOf(people))].filter((id) => awayById.has(id));
  const isPresent = (id: string) => awayById.get(id) === false;

  const owners = membersAmong(given.owners);
  const away = owners.filter((id) => !isPresent(id));
  const present = owners.filter(isPresent);
  if (present.length > 0 || owners.length === 0) return { to: present, owners, fallback: false, away };
  // Every owner is away here, so none of them is among those present.
  const standIns = membersAmong(given.fallbackPeople).filter(isPresent);
  const fallback = standIns.length > 0;
  return { to: fallback ? standIns : [...owners], owners, fallback, away };
}

function isAway({ last_active_at, away_until }: Record<string, unknown>, now: number, awayDays: unknown): boolean {
  if (timeOf(away_until) > now) return true;
  return typeof awayDays === "number" && now - timeOf(last_active_at) > awayDays * DAY_MS;
}
