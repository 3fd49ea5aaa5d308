/*
 * Translates between the envelope that the store works with and the flat row that the database
 * holds, where owners, scope, source and body are JSON text. Writing goes through valuesOf and
 * reading through envelopeOf, which leaves the body for others to parse.
 */
import type { AccessEnvelope, RangeRef } from "./access.ts";
import { ENVELOPE } from "./collection.ts";
import type { Sensitivity } from "./sensitivity.ts";

/** What every record begins with. */
export interface RecordEnvelope extends AccessEnvelope {
  id: string;
  schema_version: number;
  workspace_id: string;
  owners: string[];
  scope: RangeRef[];
  source?: unknown;
  created_at: string;
  updated_at: string;
  /** Another text after every change. */
  version: string;
}

/** A record as its reader may see it: the envelope, followed by the fields. */
export type DataRecord = RecordEnvelope & { [field: string]: unknown };

/**
 * Names the columns for INSERT and UPDATE, whose parameters go by position: valuesOf has to keep
 * the same order, or values land in the wrong columns.
 */
export const STORED_COLUMNS = [...ENVELOPE, "body"] as const;

export interface StoredRow {
  id: string;
  schema_version: number;
  workspace_id: string;
  owners: string;
  scope: string;
  sensitivity: Sensitivity;
  source: string | null;
  created_at: string;
  updated_at: string;
  version: string;
  body: string;
}

/**
 * A source that is undefined is stored as NULL and comes back as no member at all; one that is
 * null is stored as the text null and comes back as null.
 */
export function envelopeOf(row: StoredRow): RecordEnvelope {
  const { id, workspace_id, sensitivity, created_at, updated_at, version } = row;
  return {
    id,
    schema_version: Number(row.schema_version),
    workspace_id,
    owners: JSON.parse(row.owners),
    scope: JSON.parse(row.scope),
    sensitivity,
    ...(row.source === null ? {} : { source: JSON.parse(row.source) }),
    created_at,
    updated_at,
    version,
  };
}

/** In the order of the columns. */
export function valuesOf(envelope: RecordEnvelope, body: Record<string, unknown>): (string | number | null)[] {
  const { id, schema_version, workspace_id, owners, scope, sensitivity, source } = envelope;
  return [
    id,
    schema_version,
    workspace_id,
    JSON.stringify(owners),
    JSON.stringify(scope),
    sensitivity,
    source === undefined ? null : JSON.stringify(source),
    envelope.created_at,
    envelope.updated_at,
    envelope.version,
    JSON.stringify(body),
  ];
}
