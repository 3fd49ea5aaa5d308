/*
 * Finds the person who must answer for a proposed card, and later works out whom a waiting card
 * returns to once approvals end. The router awaits its lookups one after another, lets
 * resolveScopeManager pick the route from the results, and adds the names that the reason sentence
 * needs. Nothing is cached, so each query sees the lookups' present answers. The return path is
 * synchronous and works from the recipients already stored on the card.
 */
import type { ApprovalItem, Recipient } from "@plenvaro/contracts";
import { isDutyOf } from "../documents/role-ids.ts";
import {
  resolveScopeManager,
  scopeManagerReasonText,
  type ScopeManagerRoute,
  type SupervisedPosition,
} from "./scope-manager.ts";

type Awaitable<Value> = Value | Promise<Value>;

export interface ScopeManagerRouterOptions {
  /** The organisation's mode. Without one it is "company", the only mode with an approval flow. */
  mode?(workspace_id: string): Awaitable<string | undefined>;
  positions(): Awaitable<readonly SupervisedPosition[]>;
  /** The live ones. */
  assignments(person_id: string, workspace_id: string): Awaitable<readonly { role_id: string }[]>;
  activeMembers(workspace_id: string): Awaitable<readonly string[]>;
  owner(workspace_id: string): Awaitable<string | undefined>;
  personName(person_id: string): Awaitable<string | undefined>;
}

export interface ScopeManagerQuery {
  workspace_id: string;
  /** The role that the card is for. */
  role_id: string;
  proposer: string;
}

export interface ScopeManagerAnswer extends Pick<ScopeManagerRoute, "person" | "via"> {
  /** The sentence for the card. */
  reason: string;
  route: ScopeManagerRoute;
}

export type ScopeManagerRouter = (query: ScopeManagerQuery) => Promise<ScopeManagerAnswer>;

const APPROVERS: readonly Recipient["via"][] = ["scope_manager", "owner", "escalation"];

export function createScopeManagerRouter(options: ScopeManagerRouterOptions): ScopeManagerRouter {
  return async ({ workspace_id, role_id, proposer }) => {
    const mode = (await options.mode?.(workspace_id)) ?? "company";
    // Leaves before positions, assignments or members are read. The reason text for "own" is the
    // empty string.
    if (mode !== "company") return answerOf({ person: proposer, via: "role_holder", reason: "own" });
    const positions = await options.positions();
    const held = await options.assignments(proposer, workspace_id);
    const members = await options.activeMembers(workspace_id);
    // A workspace without a known owner falls back to the proposer, so the route still names a
    // person. Holdings are inferred, because assignments carry only role ids.
    const route = resolveScopeManager({
      role_id,
      proposer,
      owner: (await options.owner(workspace_id)) ?? proposer,
      positions,
      heldBy: positions.filter((position) => holdsDefaults(position, held)).map(({ id }) => id),
      // Synchronous for the resolver, which is why the member list is fetched beforehand.
      isActive: (person_id) => members.includes(person_id),
    });
    // A "no_position" route has no position_id, so nothing matches and the name stays undefined.
    const position = positions.find(({ id }) => id === route.position_id)?.name.zh;
    return answerOf(route, { person: await options.personName(route.person), position });
  };
}

function answerOf(route: ScopeManagerRoute, names?: { person?: string; position?: string }): ScopeManagerAnswer {
  return { person: route.person, via: route.via, reason: scopeManagerReasonText(route, names), route };
}

function holdsDefaults({ roles }: SupervisedPosition, held: readonly { role_id: string }[]): boolean {
  const defaults = roles.filter((duty) => duty.default);
  // `every` is true for an empty list, so without the length test a position with no default
  // duties would count as held by everybody.
  return defaults.length > 0 && defaults.every((duty) => held.some(({ role_id }) => isDutyOf(role_id, duty)));
}

export interface HolderLookups {
  personOfAssignment(assignment_id: string): string | undefined;
  isMember(person_id: string): boolean;
}

/** When the approval flow ends: whom a waiting card goes back to, and whom it is taken from. */
export function returnOnDowngrade(
  card: Pick<ApprovalItem, "proposer"> & { routing: { recipients: readonly Recipient[] } },
  lookups: HolderLookups,
): { self: string; from: string[] } | undefined {
  const { recipients } = card.routing;
  const self = holderOf(card.proposer, recipients, lookups);
  // A proposer who can't be traced or has left the workspace gets nothing back, and the card's
  // recipients are not touched.
  if (self === undefined || !lookups.isMember(self)) return undefined;
  const approvers = recipients.filter(({ person, via }) => person !== self && APPROVERS.includes(via));
  // Somebody listed both as "scope_manager" and as "escalation" appears once in `from`.
  return approvers.length > 0 ? { self, from: [...new Set(approvers.map(({ person }) => person))] } : undefined;
}

function holderOf(proposer: ApprovalItem["proposer"], recipients: readonly Recipient[], lookups: HolderLookups) {
  if (proposer.kind === "person") return proposer.id;
  // An assignment that resolves to nobody gives undefined; the search for a "role_holder" below
  // serves only proposers without an assignment id.
  if (proposer.assignment_id !== undefined) return lookups.personOfAssignment(proposer.assignment_id);
  return recipients.find(({ via }) => via === "role_holder")?.person;
}
