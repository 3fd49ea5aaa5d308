import type { SqlValue } from "./sql-driver.ts";
import { isSealedText, openRecordText, sealRecordText } from "./sealed-text.ts";
import type { SealedTable } from "./sealed-tables.ts";

/** The member of a partly sealed cell that holds what is hidden. */
export const SEALED_KEY = "__sealed__";

/** Between the values of a key that has several columns. */
export const SEP = "\u001f";

type CellForm = Pick<SealedTable, "hide" | "prefix">;

export type RowId = string | readonly (string | number)[];

export function rowIdText(id: RowId): string {
  return typeof id === "string" ? id : id.join(SEP);
}

/** Ties a sealed text to its place: it doesn't open anywhere else. */
export function aadOf(table: string, id: string, column: string): string {
  return JSON.stringify([table, id, column]);
}

/** The row as its owner names it, from its stored key columns. */
export function rowIdOf({ id }: SealedTable, row: Record<string, SqlValue>): string {
  return id.map((column) => String(row[column])).join(SEP);
}

export function isSealedCell({ hide, prefix }: CellForm, cell: string): boolean {
  return hide ? sealedMemberOf(objectIn(cell)) !== undefined : isSealedText(cell, prefix);
}

export function sealCell({ hide, prefix }: CellForm, key: Uint8Array, binding: string, plain: string): string {
  if (!hide) return sealRecordText(key, binding, plain, prefix);
  const value = objectIn(plain);
  if (!value) return plain;
  const members = Object.entries(value).filter(([name]) => name !== SEALED_KEY);
  const hidden = members.filter(([name]) => hide.includes(name));
  const visible = members.filter(([name]) => !hide.includes(name));
  if (hidden.length > 0) {
    visible.push([SEALED_KEY, sealRecordText(key, binding, JSON.stringify(Object.fromEntries(hidden)))]);
  }
  return JSON.stringify(Object.fromEntries(visible));
}

/** The plain text of a cell, be it sealed or not; nothing when it can't be opened, and never a part of it. */
export function openCell(
  spec: CellForm,
  key: Uint8Array | undefined,
  binding: string,
  cell: string,
): string | undefined {
  if (!isSealedCell(spec, cell)) return cell;
  if (!key) return undefined;
  if (!spec.hide) return openRecordText(key, binding, cell, spec.prefix);
  const { [SEALED_KEY]: sealed, ...visible } = objectIn(cell) ?? {};
  const hidden = typeof sealed === "string" ? openRecordText(key, binding, sealed) : undefined;
  return hidden === undefined ? undefined : JSON.stringify({ ...visible, ...objectIn(hidden) });
}

function sealedMemberOf(value: Record<string, unknown> | undefined): unknown {
  return value && Object.hasOwn(value, SEALED_KEY) ? value[SEALED_KEY] : undefined;
}

function objectIn(text: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(text);
    // An array has no members to hide.
    return typeof value === "object" && value !== null && !Array.isArray(value)
      ? (value as Record<string, unknown>)
      : undefined;
  } catch {
    // It holds no JSON, so there is nothing in it to hide; reading it will say so.
    return undefined;
  }
}
