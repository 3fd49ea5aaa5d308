import type { Entry } from "./entry.ts";

/** The entry and, depth first, the members of the groups below it. Entries of other trees aren't members. */
export function members(entry: Entry): Entry[] {
  const { subgroup, parent } = entry;
  if (subgroup?.tree !== parent.tree) return [entry];
  return [entry, ...subgroup.entries.flatMap(members)];
}
