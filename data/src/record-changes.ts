import { fieldCeiling, asRangeArray, grantsFor, WRITE_OPS, type Actor } from "./access.ts";
import type { Collection } from "./collection.ts";
import { DataError } from "./data-error.ts";
import { isEncryptedValue } from "./encrypted-value.ts";
import { isSensitivity, sensAtMost, type Sensitivity } from "./sensitivity.ts";
import type { RecordEnvelope } from "./stored-row.ts";

/** What a writer gives: the members of the envelope that are theirs to choose, and fields. */
export interface RecordChanges {
  owners?: readonly string[];
  scope?: unknown;
  sensitivity?: Sensitivity;
  source?: unknown;
  [field: string]: unknown;
}

export interface ChangedRecord {
  envelope: RecordEnvelope;
  /** The fields that were given. */
  fields: [name: string, value: unknown][];
}

/** The changes as the collection and the actor's grants allow them. `before` is the record that is there already. */
export function checkedChanges(
  collection: Collection,
  envelope: RecordEnvelope,
  changes: RecordChanges,
  actor: Actor,
  before?: RecordEnvelope,
): ChangedRecord {
  const { owners, scope, sensitivity, source, ...given } = changes;
  const changed = { ...envelope };
  if (owners !== undefined) changed.owners = [...owners];
  if (scope !== undefined) changed.scope = asRangeArray(scope);
  if (sensitivity !== undefined) changed.sensitivity = sensitivity;
  if (source !== undefined) changed.source = source;
  if (!isSensitivity(changed.sensitivity)) invalid(`unknown sensitivity: ${String(changed.sensitivity)}`);

  const grants = grantsFor(actor, collection.domain, WRITE_OPS);
  const ceilingAfter = fieldCeiling(actor, grants, changed);
  const ceiling = before ? fieldCeiling(actor, grants, before) : ceilingAfter;
  if (!ceiling || !ceilingAfter) forbidden(`This assignment can't write such a record to ${collection.name}.`);
  // Otherwise a writer could make themselves an owner, and read what was kept from them.
  const changesAccess = before && [owners, scope, sensitivity].some((value) => value !== undefined);
  if (changesAccess && !Object.values(collection.fields).every((field) => sensAtMost(field.sensitivity, ceiling))) {
    forbidden("Only who may write every field of a record can change who sees it.");
  }

  const fields = Object.entries(given).filter(([, value]) => value !== undefined);
  for (const [name, value] of fields) {
    const field = Object.hasOwn(collection.fields, name) ? collection.fields[name] : undefined;
    if (!field) return invalid(`${collection.name} has no field ${name}`);
    if (!sensAtMost(field.sensitivity, ceiling)) forbidden(`This assignment can't write the field ${name}.`);
    if (isEncryptedValue(value)) invalid(`The value of ${name} looks like an encrypted one.`);
  }
  return { envelope: changed, fields };
}

function invalid(message: string): never {
  throw new DataError(message, "invalid_input");
}

function forbidden(message: string): never {
  throw new DataError(message, "forbidden");
}
