import type { RecordRef } from "@plenvaro/contracts";
import { recordOf } from "@plenvaro/contracts/lenient";

/** A payload, or a record inside one. Payloads belong to the features: a field of the wrong type counts as missing. */
export type Fields = Record<string, unknown>;

/** The first of the values that is a text, and not empty. */
export function firstText(...values: unknown[]): string | undefined {
  for (const value of values) if (typeof value === "string" && value !== "") return value;
  return undefined;
}

export function refOf(value: unknown): RecordRef | undefined {
  const { type, id } = recordOf(value);
  return typeof type === "string" && typeof id === "string" && type !== "" && id !== "" ? { type, id } : undefined;
}

/** Kinds and keys come from outside, and "constructor" is none of a table's entries. */
export function tableOf<Entry>(entries: Record<string, Entry>): ReadonlyMap<string | undefined, Entry> {
  return new Map(Object.entries(entries));
}
