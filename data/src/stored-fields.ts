/*
 * Prepares field values for a row's body and reads them back, with personal ones encrypted under
 * the key of the record's subject. Writing makes that key if need be; reading only looks it up,
 * and gives ERASED for encrypted values whose key is gone.
 */
import type { Collection } from "./collection.ts";
import { decryptValue, encryptValue, ERASED, isEncryptedValue } from "./encrypted-value.ts";
import { sensAtMost, type Sensitivity } from "./sensitivity.ts";
import type { DataRecord, RecordEnvelope } from "./stored-row.ts";
import type { Keyring } from "./subject-keyring.ts";

/** The data subject that a record is about. */
export function subjectOf(collection: string, id: string): string {
  return `${collection}:${id}`;
}

/** The record with those of its fields that aren't above the ceiling, in the clear. */
export async function readFields(
  { name: collection, fields }: Collection,
  envelope: RecordEnvelope,
  body: string,
  ceiling: Sensitivity,
  keyring: Keyring,
): Promise<DataRecord> {
  const record: DataRecord = { ...envelope };
  let key: Promise<Uint8Array | undefined> | undefined;
  for (const [name, value] of Object.entries(JSON.parse(body))) {
    const field = fields[name];
    // Left out altogether: under the ceiling internal (rank 1), a confidential field (rank 2)
    // doesn't even cause a key lookup.
    if (field && !sensAtMost(field.sensitivity, ceiling)) continue;
    if (!isEncryptedValue(value)) {
      record[name] = value;
      continue;
    }
    // Looked up at the first encrypted value and shared by the rest. One kind of keyring answers
    // directly, the other with a promise.
    key ??= Promise.resolve(keyring.find(subjectOf(collection, envelope.id)));
    const found = await key;
    record[name] = found ? decryptValue(found, value) : ERASED;
  }
  return record;
}

/** The fields as they are stored: the personal ones encrypted. */
export async function fieldsToStore(
  { name: collection, fields }: Collection,
  id: string,
  given: [name: string, value: unknown][],
  keyring: Keyring,
): Promise<Record<string, unknown>> {
  const subject = subjectOf(collection, id);
  const isPersonal = (name: string): boolean => fields[name]?.personal === true;
  // Without a personal field no key is asked for, so other fields can still be written after the
  // subject's key was destroyed.
  const key = given.some(([name]) => isPersonal(name)) ? await keyring.findOrCreate(subject) : undefined;
  return Object.fromEntries(
    given.map(([name, value]) => [name, key && isPersonal(name) ? encryptValue(key, subject, value) : value]),
  );
}
