import type { EntryRow } from "@quorvane-ai/trellon-plugin-loader";
import { type Accepts, flatten, type Journal } from "./journal.ts";
import type { EntryPatch } from "./patches.ts";

/**
 * What can be written to a file that holds `rows`: its own rows, and new ones that the journal places among them. Rows
 * that patches insert are not, and neither are fields that patches set, since the patch would win again at once.
 */
export function fileOwnership(rows: EntryRow[], journal: Journal, patches: EntryPatch[]): Accepts {
  const places = flatten(rows);
  const patched = new Set(patches.flatMap(fieldsOf));

  const isInFile = (id: string): boolean => {
    const change = journal.get(id);
    if (change?.kind !== "upsert") return places.has(id);
    return (change.created || places.has(id)) && (change.parent == null || isInFile(change.parent));
  };
  return (id, field) => isInFile(id) && (field === undefined || !patched.has(keyOf(id, field)));
}

function fieldsOf({ id, insert, ...fields }: EntryPatch): string[] {
  return id == null || insert ? [] : Object.keys(fields).map((field) => keyOf(id, field));
}

function keyOf(id: string, field: string): string {
  return JSON.stringify([id, field]);
}
