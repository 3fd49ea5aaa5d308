import { ApiError, type HolderView } from "@plenvaro/api";
import { baseRoleId } from "@plenvaro/contracts/team";
import {
  bundledPositionOfRole,
  distinctRanges,
  isWorkspaceBaseRole,
  loadBundledPositions,
  OWNER_ROLE_ID,
  type Assignment,
  type RoleDefinition,
} from "@plenvaro/roles";
import type { Server } from "../../assembly/server.ts";
import type { OrgStore, Placements } from "./org-store.ts";
import { belongsTo, holdersByPlacement, type PlacementOf } from "./holders.ts";
import type { Position } from "./position.ts";

/** Who holds which position in one brand. It only reads, never waits, and needs nothing installed. */
export interface OrgChart {
  readonly workspace_id: string;
  readonly placements: Pick<Placements, "get" | "list">;
  /** Without the packaged ones whose place a fork has taken. */
  positions(): Position[];
  /** The stored position with exactly this id. */
  positionOf(id: string): Position | undefined;
  /** Where work that is addressed to this id goes: to the fork of a packaged position, else to the position itself. */
  positionFor(id: string): Position | undefined;
  /** `positionFor`, or `not_found`. */
  requirePosition(id: string): Position;
  /** The id of the position that is a packaged role's home. */
  homeOf(role_id: string): string | undefined;
  /** The position that an assignment counts for: where it is placed, else its role's home, else the first that fits. */
  positionOfAssignment(assignment: Pick<Assignment, "id" | "role_id">): Position | undefined;
  /** Among the current members. */
  holdersOf(position: Position): HolderView[];
  positionsHeldBy(person_id: string): Position[];
  /** The person's live assignments that belong to the position, base roles aside. */
  assignmentsIn(position: Position, person_id: string): Assignment[];
  /** Nothing when the supervisor has left the brand. */
  supervisorOf(position_id: string): string | undefined;
  /** Of the current members. */
  memberIds(): string[];
  /** The live `common.owner` assignments of current members. */
  owners(): Assignment[];
  activeAssignments(person_id: string): Assignment[];
  /** The id, for somebody who is unknown. */
  personName(this: void, person_id: string): string;
  /** The packaged roles and this brand's own copies. */
  roles(): RoleDefinition[];
  roleOf(role_id: string): RoleDefinition | undefined;
  requireRole(role_id: string): RoleDefinition;
}

export interface OrgChartSources {
  server: Pick<Server, "identity" | "roles">;
  workspace_id: string;
  store: OrgStore;
}

export function createOrgChart({ server, workspace_id, store }: OrgChartSources): OrgChart {
  const { identity } = server;
  const { roles, assignments } = server.roles;
  const templates = loadBundledPositions();
  const activeAssignments = (person_id: string) => assignments.listByPerson(person_id, { workspace_id });
  const personName = (person_id: string) => identity.getPerson(person_id)?.name ?? person_id;
  const roleOf = (role_id: string) => roles.get(role_id, workspace_id);
  const positionFor = (id: string) => read().positionFor(id);

  function memberIds(): string[] {
    const current = identity.members(workspace_id).filter(({ left_at }) => left_at === undefined);
    return current.map(({ person_id }) => person_id);
  }

  /** The positions as they are now, read once for all the steps of one answer. */
  function read() {
    const stored = store.positions();
    const byId = new Map(stored.map((position) => [position.id, position]));
    const forks = new Map(stored.map((position) => [position.from_template, position]));
    const resolve = (id: string) => forks.get(id) ?? byId.get(id);
    const placementOf: PlacementOf = (assignment_id) => {
      const id = store.placements.get(assignment_id);
      return id !== undefined && byId.has(id) ? id : undefined;
    };
    const homeOf = (role_id: string) => {
      const template = bundledPositionOfRole(role_id, templates);
      return template && resolve(template.id)?.id;
    };
    const heldIn = (position: Position, held: readonly Assignment[]) =>
      held.filter((one) => !isWorkspaceBaseRole(one.role_id) && belongsTo(one, position, placementOf, homeOf));
    const positions = stored.filter(({ id }) => !forks.has(id));
    return { positions, byId, positionFor: resolve, placementOf, homeOf, heldIn };
  }

  return {
    workspace_id,
    placements: store.placements,
    positions: () => read().positions,
    positionOf: (id) => read().byId.get(id),
    positionFor,
    requirePosition: (id) => positionFor(id) ?? notFound(`没有这个岗位：${id}`),
    homeOf: (role_id) => read().homeOf(role_id),
    assignmentsIn: (position, person_id) => read().heldIn(position, activeAssignments(person_id)),
    memberIds,
    owners: () =>
      assignments
        .listByRole(OWNER_ROLE_ID, { workspace_id })
        .filter(({ person_id }) => identity.activeMembership(workspace_id, person_id)),
    activeAssignments,
    personName,
    roles: () => roles.list(workspace_id),
    roleOf,
    requireRole: (role_id) => roleOf(role_id) ?? notFound(`没有这个职责：${role_id}`),

    positionOfAssignment(assignment) {
      const { positions, byId, placementOf, homeOf } = read();
      const placed = placementOf(assignment.id);
      if (placed !== undefined) return byId.get(placed);
      if (isWorkspaceBaseRole(assignment.role_id)) return undefined;
      const fitting = positions.filter((position) => belongsTo(assignment, position, placementOf, homeOf));
      const home = homeOf(baseRoleId(assignment.role_id));
      return fitting.find(({ id }) => id === home) ?? fitting[0];
    },

    holdersOf(position) {
      const { placementOf, heldIn } = read();
      const people = memberIds().map((person_id) => ({ person_id, held: activeAssignments(person_id) }));
      const holders = new Set(holdersByPlacement(position, people, placementOf));
      return people
        .filter(({ person_id }) => holders.has(person_id))
        .map(({ person_id, held }) => holderView(person_id, personName(person_id), heldIn(position, held)));
    },

    positionsHeldBy(person_id) {
      const { positions, placementOf } = read();
      const person = { person_id, held: activeAssignments(person_id) };
      return positions.filter((position) => holdersByPlacement(position, [person], placementOf).length > 0);
    },

    supervisorOf(position_id) {
      const supervisor = positionFor(position_id)?.supervisor_person_id;
      return supervisor !== undefined && identity.activeMembership(workspace_id, supervisor) ? supervisor : undefined;
    },
  };
}

function holderView(person_id: string, name: string, held: readonly Assignment[]): HolderView {
  const ranges = distinctRanges(held.flatMap((one) => one.ranges));
  return { person_id, name, ranges, role_ids: [...new Set(held.map(({ role_id }) => role_id))] };
}

function notFound(message: string): never {
  throw new ApiError("not_found", message);
}
