import type { EventEnvelope } from "@plenvaro/contracts";
import type { Assignment } from "@plenvaro/roles";
import type { GatewayDeps } from "../gateway/gateway-deps.ts";
import { liveAssignmentsOf } from "../gateway/request-context.ts";
import type { Principal } from "../identity/records.ts";

export type VisibilityDeps = Pick<GatewayDeps, "roles" | "eventLog" | "isAboutCardOf">;

export interface VisibleEventsQuery {
  /** Of the events that are read, not of those that are visible. */
  limit: number;
  /** An event id. Only later events are read. */
  cursor?: string | undefined;
  from?: string | undefined;
  until?: string | undefined;
  types?: readonly string[] | undefined;
  run_id?: string | undefined;
}

export interface VisibleEvents {
  events: EventEnvelope[];
  /** Hidden ones too: good for the next cursor, and never for a client. */
  scanned: EventEnvelope[];
}

/** Whoever may not read the whole log sees their own events, and those about cards that reached them. */
export function readVisibleEvents(
  deps: VisibilityDeps,
  principal: Principal,
  assignment: Assignment,
  { limit, cursor, from, until, types, run_id }: VisibleEventsQuery,
): VisibleEvents {
  const { workspace_id, person_id } = principal;
  const filter = { workspace_id, limit, since: cursor, since_at: from, until_at: until, types, run_id };
  const scanned = deps.eventLog.readSync(filter);
  if (scanned.length === 0 || mayReadAllEvents(deps, assignment)) return { events: scanned, scanned };
  // An agent acts under the id of its assignment.
  const own = new Set([person_id, ...liveAssignmentsOf(deps.roles, principal).map(({ id }) => id)]);
  return {
    events: scanned.filter((event) => own.has(event.actor.id) || deps.isAboutCardOf(event, person_id)),
    scanned,
  };
}

function mayReadAllEvents({ roles }: VisibilityDeps, { id }: Assignment): boolean {
  return roles.can(id, "event_log", "read", { range: "workspace", sensitivity: "internal" });
}
