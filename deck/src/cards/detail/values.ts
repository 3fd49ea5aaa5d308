import type { RecordRef } from "@plenvaro/contracts";
import { numberOf, recordOf } from "@plenvaro/contracts/lenient";
import type { EntityChip, LabelOf } from "../deck-card.ts";
import { firstText, refOf } from "../fields.ts";
import type { KvValue, TableCell } from "./section.ts";
import { stripSecrets } from "./strip-secrets.ts";

const LINE_LENGTH = 60;

/** Where the names of records come from. */
export interface Names {
  label: LabelOf;
  chips: readonly EntityChip[];
}

/** Nothing for a record that is withheld, whatever a chip says. */
export function resolveRefLabel(ref: RecordRef, { label, chips }: Names): string | undefined {
  const name = label(ref);
  if (name === null) return undefined;
  return firstText(name) ?? firstText(chips.find(({ type, id }) => type === ref.type && id === ref.id)?.label);
}

/** The name of one side of a relation, such as the sender of a message. */
export function extractEntityLabel(side: unknown, names: Names, explicit?: unknown): string | undefined {
  const { display_name, name, handle, title } = recordOf(side);
  const ref = refOf(side);
  return (
    firstText(explicit, side, display_name, name, handle, title) ?? (ref && (resolveRefLabel(ref, names) ?? ref.id))
  );
}

/** A value in full: nothing that a person approves is cut short. */
export function fullText(value: unknown): string {
  if (value === undefined || value === null) return "";
  return typeof value === "string" ? value : jsonText(stripSecrets(value), 2);
}

export function formatKvValue(value: unknown, names: Names): KvValue | undefined {
  const text = kvText(value, names);
  if (text === "") return undefined;
  const isLong = text.length > LINE_LENGTH || (typeof value === "string" && /[\r\n]/.test(text));
  return isLong ? { value: text, wrap: true } : { value: text };
}

function kvText(value: unknown, names: Names): string {
  if (typeof value === "number") return String(numberOf(value) ?? "");
  if (typeof value !== "object") return fullText(value);
  const ref = refOf(value);
  // A record with more than a type and an id has more to show than its name.
  if (ref && Object.keys(recordOf(value)).length === 2) {
    const name = resolveRefLabel(ref, names);
    return name === undefined ? `${ref.type}:${ref.id}` : `${name} (${ref.id})`;
  }
  if (Array.isArray(value) && value.every((entry) => typeof entry === "string")) return value.join("、");
  const text = fullText(value);
  return text === "{}" || text === "[]" ? "" : text;
}

export function toTableCell(value: unknown): TableCell {
  if (value === undefined || value === null) return null;
  if (typeof value === "string" || typeof value === "boolean") return value;
  return typeof value === "number" ? (numberOf(value) ?? null) : jsonText(stripSecrets(value));
}

function jsonText(value: unknown, indent?: number): string {
  try {
    return JSON.stringify(value, undefined, indent) ?? String(value);
  } catch {
    // A big integer has no JSON, and an odd value must not cost the whole queue.
    return String(value);
  }
}
