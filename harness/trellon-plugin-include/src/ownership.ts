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
  /** New entries, with the members of new groups. */
  const added: typeof places = new Map();
  for (const [id, change] of journal) {
    if (change.kind !== "upsert" || !change.created) continue;
    flatten([{ ...change.changes, id } as EntryRow], change.parent, added);
  }

  const isInFile = (id: string): boolean => {
    const change = journal.get(id);
    const parent = (change?.kind === "upsert" ? change.parent : undefined) ?? added.get(id)?.parent;
    return (added.has(id) || places.has(id)) && (parent == null || isInFile(parent));
  };
  return (id, field) => isInFile(id) && (field === undefined || !patched.has(keyOf(id, field)));
}

function fieldsOf({ id, insert, ...fields }: EntryPatch): string[] {
  return id == null || insert ? [] : Object.keys(fields).map((field) => keyOf(id, field));
}

function keyOf(id: string, field: string): string {
  return JSON.stringify([id, field]);
}
