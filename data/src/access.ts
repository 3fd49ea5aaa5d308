import { DataError } from "./data-error.ts";
import { sensAtMost, type Sensitivity } from "./sensitivity.ts";

/** A part of the brand's work: the whole brand, a shop, an account, a market and so on. */
export interface RangeRef {
  kind: string;
  id: string;
}

/** Two references with the same key are the same range. */
export function rangeKey({ kind, id }: RangeRef): string {
  return `${kind}:${id}`;
}

export interface Grant {
  domain: string;
  /** The operations that are allowed. */
  ops: readonly string[];
  /** "own" reaches the records that the person owns, "assigned" those in the ranges of the assignment. */
  range: "workspace" | "own" | "assigned";
  max_sensitivity: Sensitivity;
}

/** Whoever reads or writes, by the assignment that they act for. */
export interface Actor {
  readonly assignment_id: string;
  readonly person_id: string;
  readonly workspace_id: string;
  readonly ranges: readonly RangeRef[];
  readonly grants: readonly Grant[];
}

/** What of a record decides who may see it. */
export interface AccessEnvelope {
  owners: readonly string[];
  scope: readonly RangeRef[];
  sensitivity: Sensitivity;
}

/** Any operation of a group will do. */
export const READ_OPS: readonly string[] = ["read"];
export const WRITE_OPS: readonly string[] = ["write"];

/** The grants that allow one of the operations on the domain. Without ranges, "assigned" reaches nothing. */
export function grantsFor({ grants, ranges }: Actor, domain: string, ops: readonly string[]): Grant[] {
  return grants.filter(
    (grant) =>
      grant.domain === domain &&
      grant.ops.some((op) => ops.includes(op)) &&
      (grant.range !== "assigned" || ranges.length > 0),
  );
}

export function rangeCovers(
  { range }: Grant,
  { person_id, ranges }: Actor,
  { owners, scope }: Pick<AccessEnvelope, "owners" | "scope">,
): boolean {
  if (range === "workspace") return true;
  if (range === "own") return owners.includes(person_id);
  return (
    holdsBrand(ranges) || scope.some((entry) => ranges.some(({ kind, id }) => kind === entry.kind && id === entry.id))
  );
}

/** The brand is every range at once. */
export function holdsBrand(ranges: readonly RangeRef[]): boolean {
  return ranges.some(({ kind }) => kind === "brand");
}

/** The highest level that the actor reaches in any record of the domain. */
export function maxGrantSensitivity(
  actor: Actor,
  { domain }: { domain: string },
  ops: readonly string[],
): Sensitivity | undefined {
  return highestOf(grantsFor(actor, domain, ops));
}

/** The highest level that the actor reaches in this record. Nothing, when the record itself is out of reach. */
export function fieldCeiling(actor: Actor, grants: readonly Grant[], record: AccessEnvelope): Sensitivity | undefined {
  return highestOf(
    grants.filter(
      (grant) => sensAtMost(record.sensitivity, grant.max_sensitivity) && rangeCovers(grant, actor, record),
    ),
  );
}

function highestOf(grants: readonly Grant[]): Sensitivity | undefined {
  let highest: Sensitivity | undefined;
  for (const { max_sensitivity: level } of grants) {
    if (highest === undefined || !sensAtMost(level, highest)) highest = level;
  }
  return highest;
}

/** A record's scope as a caller gave it. */
export function asRangeArray(value: unknown): RangeRef[] {
  if (value === undefined || value === null) return [];
  if (!Array.isArray(value)) throw new DataError("scope must be a RangeRef[]", "invalid_input");
  return value.map((entry: unknown) => {
    const { kind, id } = (entry ?? {}) as Record<string, unknown>;
    if (typeof kind === "string" && typeof id === "string") return { kind, id };
    throw new DataError("scope entries must be { kind, id }", "invalid_input");
  });
}
