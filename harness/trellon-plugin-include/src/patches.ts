import { assignIds, type EntryRow, isGroupRow } from "@quorvane-ai/trellon-plugin-loader";

/** Either inserts rows, into the group `id` or at the top, or overwrites fields of the row `id`. */
export interface EntryPatch extends Partial<EntryRow> {
  insert?: EntryRow[];
}

export interface PatchLayer {
  /** What the origins call the layer, such as the name of its file. */
  label: string;
  patches: EntryPatch[];
}

export interface EntryOrigin {
  origin: string;
  /** The other layers that changed the row, or the rows inside it. */
  patchedBy: string[];
}

/** Gives ids to the rows that the patches insert. Rows that `previous` inserted already keep theirs. */
export function identifyInserted(
  patches: EntryPatch[],
  previous: EntryPatch[] = [],
  taken: Iterable<string> = [],
): EntryPatch[] {
  const rows = assignIds(insertedBy(patches), insertedBy(previous), taken);
  return patches.map((patch) => (patch.insert ? { ...patch, insert: rows.splice(0, patch.insert.length) } : patch));
}

export function insertedBy(patches: EntryPatch[]): EntryRow[] {
  return patches.flatMap(({ insert }) => insert ?? []);
}

/**
 * Applies the patches one after another. A field of a patch replaces the row's whole field, `config` too. Rows that no
 * patch touches stay the same objects, and no row given is changed.
 */
export function applyPatches(
  rows: EntryRow[],
  patches: EntryPatch[],
  warn: (message: string) => void = () => {},
): EntryRow[] {
  let result = rows;
  for (const patch of patches) {
    const { id, insert, ...fields } = patch;
    if (id == null) {
      if (insert) result = [...result, ...insert];
      else warn("a patch without an id inserts nothing: it is skipped");
      continue;
    }
    const patched = changeRow(result, id, (row) => {
      if (!insert) return { ...row, ...fields };
      const members = isGroupRow(row) ? row.config : row.group && row.config == null ? [] : undefined;
      return members && { ...row, config: [...members, ...insert] };
    });
    if (patched) result = patched;
    else if (insert) warn(`cannot insert into "${id}": there is no such group`);
    else warn(`cannot patch "${id}": there is no such entry`);
  }
  return result;
}

/** Builds an entry list out of nothing but patches, and tells for each row which layers it comes from. */
export function composeEntries(
  layers: PatchLayer[],
  warn?: (message: string) => void,
): { entries: EntryRow[]; origins: EntryOrigin[] } {
  let entries: EntryRow[] = [];
  const origins: EntryOrigin[] = [];
  for (const { label, patches } of layers) {
    const before = entries;
    entries = applyPatches(before, patches, warn);
    // Patches only ever append rows at the top, so positions stay.
    for (const [position, row] of entries.entries()) {
      const known = origins[position];
      if (!known) origins.push({ origin: label, patchedBy: [] });
      else if (row !== before[position] && !known.patchedBy.includes(label)) known.patchedBy.push(label);
    }
  }
  return { entries, origins };
}

/** The list with the row `id` changed; nothing when there is no such row or `change` refuses it. */
function changeRow(
  rows: EntryRow[],
  id: string,
  change: (row: EntryRow) => EntryRow | undefined,
): EntryRow[] | undefined {
  for (const [position, row] of rows.entries()) {
    if (row.id === id) {
      const changed = change(row);
      return changed && rows.with(position, changed);
    }
    const config = isGroupRow(row) ? changeRow(row.config, id, change) : undefined;
    if (config) return rows.with(position, { ...row, config });
  }
  return undefined;
}
