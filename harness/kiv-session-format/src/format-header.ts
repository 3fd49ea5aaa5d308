/*
 * Turns an unknown value into a header that callers can rely on. The value is copied, the copy is
 * checked member by member, and only then is it frozen and returned, so a later change to the
 * caller's object can't undo a check.
 */
import { deepFreeze, isJsonObject, type JsonObject } from "@quorvane-ai/kiv-util-values";
import { SessionFormatError } from "./format-error.ts";
import { count, formatVersion, losslessSnapshot } from "./value-checks.ts";

/** What the header lines of all versions have in common. The other members are each version's own matter. */
export interface SessionFormatHeader {
  readonly version: number;
  readonly id: string;
  readonly createdAt: number;
  readonly isSeeded: boolean;
  readonly delegationDepth: number;
}

export function snapshotSessionFormatHeader(header: unknown, label = "Session header"): SessionFormatHeader {
  const snapshot = losslessSnapshot(header, label);
  if (!isJsonObject(snapshot)) throw new SessionFormatError(`${label} must be a JSON object`);
  assertFormatHeader(snapshot, label);
  return deepFreeze(snapshot);
}

/**
 * Looks at the shared members only; whatever else the header holds stays in the snapshot
 * unchecked. An empty id passes, and so does version 0.
 */
function assertFormatHeader(header: JsonObject, label: string): asserts header is JsonObject & SessionFormatHeader {
  formatVersion(header.version, `${label} version`);
  if (typeof header.id !== "string") throw new SessionFormatError(`${label} id must be a string`);
  count(header.createdAt, `${label} createdAt`);
  if (typeof header.isSeeded !== "boolean") throw new SessionFormatError(`${label} isSeeded must be a boolean`);
  count(header.delegationDepth, `${label} delegationDepth`);
}
