import type { Actor } from "@plenvaro/contracts";
import type { Assignment } from "@plenvaro/roles";
import type { Principal } from "../identity/records.ts";
import { ApiError } from "./api-error.ts";
import type { GatewayDeps, RolePort } from "./gateway-deps.ts";
import type { RouteContext } from "./route.ts";

/** What the gateway's steps have found out about a request. */
export interface RequestContext {
  trace_id: string;
  principal?: Principal;
  /** The caller's credential, without "Bearer ". */
  token?: string;
  assignment?: Assignment;
}

export interface GatewayEnv {
  Variables: { rctx: RequestContext };
}

/** For routes declared "bearer". */
export function principalOf(context: RouteContext): Principal {
  return declared(context.get("rctx").principal, 'auth: "bearer"');
}

/** For routes declared "bearer". */
export function tokenOf(context: RouteContext): string {
  return declared(context.get("rctx").token, 'auth: "bearer"');
}

/** For routes declared with `assignment`. */
export function assignmentOf(context: RouteContext): Assignment {
  return declared(context.get("rctx").assignment, "assignment: true");
}

export function param(context: RouteContext, name: string): string {
  return declared(context.req.param(name), `the path parameter :${name}`);
}

/** The caller, with the assignment that they act for if they name one. */
export function resolveActor(context: RouteContext, { roles }: Pick<GatewayDeps, "roles">): Actor {
  const { workspace_id, person_id } = principalOf(context);
  const assignment = context.get("rctx").assignment ?? namedAssignment(context, roles);
  if (!assignment) return { workspace_id, person_id };
  return { workspace_id, person_id, assignment_id: assignment.id, role_id: assignment.role_id };
}

/** The assignment in `X-Assignment`; nothing without that header. */
export function namedAssignment(context: RouteContext, roles: RolePort): Assignment | undefined {
  const id = context.req.header("X-Assignment")?.trim();
  return id ? heldAssignment(roles, principalOf(context), id) : undefined;
}

/** Refuses one that is revoked, another person's or another brand's just as one that doesn't exist. */
export function heldAssignment(roles: RolePort, principal: Principal, id: string): Assignment {
  const assignment = roles.assignments.get(id);
  if (!assignment || !isHeldBy(assignment, principal)) {
    throw new ApiError("forbidden", "X-Assignment 不属于当前主体或已撤销");
  }
  return assignment;
}

export function liveAssignmentsOf(roles: RolePort, { person_id, workspace_id }: Actor): Assignment[] {
  return roles.assignments.listByPerson(person_id, { workspace_id });
}

function isHeldBy({ revoked_at, person_id, workspace_id }: Assignment, holder: Actor): boolean {
  return revoked_at === undefined && person_id === holder.person_id && workspace_id === holder.workspace_id;
}

function declared<Value>(value: Value | undefined, what: string): Value {
  if (value === undefined) throw new Error(`The route is declared without ${what}.`);
  return value;
}
