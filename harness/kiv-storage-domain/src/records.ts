import { deepFreeze, type JsonValue, snapshotJsonValue } from "@quorvane-ai/kiv-util-values";
import { DomainError } from "./domain-error.ts";
import type { RecordSchema } from "./spec.ts";

/** Where a record is stored. The global record has the table "" and the key "". */
export interface RecordPlace {
  readonly domain: string;
  readonly table: string;
  readonly key: string;
}

export function readRecord<T>(place: RecordPlace, schema: RecordSchema<T>, stored: JsonValue): T {
  return parse(schema, stored, (failure) =>
    invalidRecord(place, `stored ${nameOf(place)} does not match its schema`, failure),
  );
}

/** The value to store for a record. What could not be read back is refused. */
export function storedFormOf(place: RecordPlace, schema: RecordSchema<unknown>, record: unknown): JsonValue {
  const stored = snapshotJsonValue(record);
  if (stored === undefined) throw invalidRecord(place, `the new ${nameOf(place)} isn't lossless JSON`);
  deepFreeze(stored);
  parse(schema, stored, (failure) =>
    invalidRecord(place, `the new ${nameOf(place)} does not match its schema`, failure),
  );
  return stored;
}

function parse<T>(schema: RecordSchema<T>, stored: JsonValue, refusal: (failure: ErrorOptions) => DomainError): T {
  try {
    // A copy, because schemas may write into what they check, and callers into what they get.
    const result = schema["~standard"].validate(snapshotJsonValue(stored));
    if (result.issues === undefined) return result.value;
    throw new TypeError(result.issues.map(({ message }) => message).join("; "));
  } catch (cause) {
    throw refusal({ cause });
  }
}

function nameOf({ table, key }: RecordPlace): string {
  return table === "" ? "global" : `record '${key}' in table '${table}'`;
}

function invalidRecord({ domain, table, key }: RecordPlace, problem: string, failure?: ErrorOptions): DomainError {
  return new DomainError("invalid-record", `domain '${domain}': ${problem}`, { ...failure, detail: { table, key } });
}
