import { sensAtMost, type Sensitivity } from "@plenvaro/data/sensitivity";
import type { Assignment } from "../assignments/assignment.ts";
import type { RoleDefinition, Scope, ScopeRange } from "../documents/role-definition.ts";

export type PolicyRow = readonly [
  assignment_id: string,
  domain: string,
  op: string,
  range: ScopeRange,
  max_sensitivity: Sensitivity,
];

/** How far a request reaches. */
export interface AccessRequest {
  range: ScopeRange;
  sensitivity: Sensitivity;
}

export interface PolicyEngine {
  /** Replaces the rows of an assignment. */
  set(assignment_id: string, rows: readonly PolicyRow[]): void;
  remove(assignment_id: string): void;
  clear(): void;
  has(assignment_id: string): boolean;
  rows(assignment_id: string): PolicyRow[];
  can(assignment_id: string, domain: string, op: string, request: AccessRequest): boolean;
}

const REACH: Record<ScopeRange, number> = { own: 0, assigned: 1, workspace: 2 };

/** Keeps the rows apart by assignment, so that nothing it does takes longer as a company grows. */
export function createPolicyEngine(): PolicyEngine {
  const byAssignment = new Map<string, readonly PolicyRow[]>();
  return {
    set: (id, rows) => void byAssignment.set(id, [...rows]),
    remove: (id) => void byAssignment.delete(id),
    clear: () => byAssignment.clear(),
    has: (id) => byAssignment.has(id),
    rows: (id) => [...(byAssignment.get(id) ?? [])],
    can: (id, domain, op, { range, sensitivity }) =>
      (byAssignment.get(id) ?? []).some(
        ([, rowDomain, rowOp, granted, ceiling]) =>
          rowDomain === domain && rowOp === op && rangeCovers(granted, range) && sensAtMost(sensitivity, ceiling),
      ),
  };
}

function rangeCovers(granted: ScopeRange, requested: ScopeRange): boolean {
  return REACH[granted] >= REACH[requested];
}

/** A row for each operation of each scope that applies. Mandates have no part in it. */
export function compilePolicies(assignment: Assignment, role: RoleDefinition): PolicyRow[] {
  return scopesOf(assignment, role).flatMap(({ domain, ops, range, max_sensitivity }) =>
    ops.map((op): PolicyRow => [assignment.id, domain, op, range, max_sensitivity]),
  );
}

/** The scopes of a role that apply to a holder. Without ranges, "assigned" reaches nothing. */
export function scopesOf({ role_id, revoked_at, ranges }: Assignment, role: RoleDefinition): Scope[] {
  if (role_id !== role.id || revoked_at !== undefined) return [];
  return role.scopes.filter(({ range }) => range !== "assigned" || ranges.length > 0);
}
