import { DataError } from "./data-error.ts";
import { isSensitivity, type Sensitivity } from "./sensitivity.ts";

export interface FieldDefinition {
  sensitivity: Sensitivity;
  /** Encrypted with the key of the record's subject, and gone for good with that key. */
  personal?: boolean;
}

export interface CollectionDefinition {
  name: string;
  /** The domain that grants speak of. */
  domain: string;
  schema_version?: number;
  fields: Record<string, FieldDefinition>;
}

export type Collection = Required<CollectionDefinition>;

/** The columns of every collection but the last, and the members that every record begins with. */
export const ENVELOPE = [
  "id",
  "schema_version",
  "workspace_id",
  "owners",
  "scope",
  "sensitivity",
  "source",
  "created_at",
  "updated_at",
  "version",
] as const;

/** It leaves PostgreSQL room for the name of the index, which no collection may take. */
const COLLECTION_NAME = /^[a-z][a-z0-9_]{0,59}(?<!_ws)$/;
const FIELD_NAME = /^[A-Za-z][A-Za-z0-9_]{0,63}$/;

export function defineCollection(definition: CollectionDefinition): Collection {
  const { name, domain, schema_version = 1, fields } = definition;
  const refuse = (message: string): never => {
    throw new DataError(message, "invalid_input");
  };
  if (!COLLECTION_NAME.test(name)) refuse(`collection name must match ${COLLECTION_NAME.source}: ${name}`);
  if (!Number.isInteger(schema_version) || schema_version < 1) {
    refuse(`schema_version must be a positive integer: ${schema_version}`);
  }
  for (const [field, { sensitivity }] of Object.entries(fields)) {
    if (!FIELD_NAME.test(field)) refuse(`illegal field name: ${field}`);
    if (ENVELOPE.some((member) => member === field)) refuse(`field collides with the envelope: ${field}`);
    if (!isSensitivity(sensitivity)) refuse(`unknown sensitivity of the field ${field}`);
  }
  return { name, domain, schema_version, fields: { ...fields } };
}

export function collectionDdl(name: string): string {
  return `
    CREATE TABLE IF NOT EXISTS "${name}" (
      id TEXT PRIMARY KEY,
      schema_version INTEGER NOT NULL,
      workspace_id TEXT NOT NULL,
      owners TEXT NOT NULL,
      scope TEXT NOT NULL,
      sensitivity TEXT NOT NULL,
      source TEXT,
      created_at TEXT NOT NULL,
      updated_at TEXT NOT NULL,
      version TEXT NOT NULL,
      body TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS "${name}_ws" ON "${name}" (workspace_id);`;
}
