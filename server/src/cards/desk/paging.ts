import type { Page } from "@plenvaro/api";

/** One request opens no more records than this. Its page may then be short, or empty, and still have a cursor. */
const MOST_OPENED = 1_000;

export interface PageSource<Item> {
  /** The ids that follow the cursor, in order, each with the numbers that say where it stands. */
  following(limit: number): { id: string; place: readonly number[] }[];
  /** Nothing for a record that is not to be listed. */
  open(id: string): Item | undefined;
}

/** `isSifted`: `open` tests what the database can't, since the records are sealed, so more are read than are listed. */
export function readPage<Item>(source: PageSource<Item>, limit: number, isSifted: boolean): Page<Item> {
  const most = isSifted ? MOST_OPENED : limit;
  const entries = source.following(most + 1);
  const items: Item[] = [];
  for (const [index, { id, place }] of entries.entries()) {
    const item = source.open(id);
    if (item) items.push(item);
    const isFull = items.length === limit || index + 1 === most;
    if (isFull) return { items, next_cursor: index + 1 < entries.length ? place.join("_") : undefined };
  }
  return { items };
}
