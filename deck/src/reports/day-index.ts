import type { QueryContext } from "../blocks/query-context.ts";
import { DAY, type TimeWindow } from "../blocks/windows.ts";

/** The records that fall into a window of whole local days, day by day. */
export type Within<Item> = (context: QueryContext, window: TimeWindow) => readonly Item[];

/**
 * Keeps what was derived from a context for as long as the context lives, which never changes. A report of 90 days
 * asks each of its metrics about some 180 windows, and must not read all orders again for each.
 */
export function perContext<Derived>(derive: (context: QueryContext) => Derived): (context: QueryContext) => Derived {
  const known = new WeakMap<QueryContext, Derived>();
  return (context) => {
    const derived = known.get(context) ?? derive(context);
    known.set(context, derived);
    return derived;
  };
}

/** Files records under their local day. One whose time is NaN is in no window. */
export function dayIndex<Item>(
  itemsOf: (context: QueryContext) => readonly Item[] | undefined,
  timeOf: (item: Item, context: QueryContext) => number,
): Within<Item> {
  // Days since the epoch are small integers, which a map finds much faster than instants.
  const dayOf = (at: number, context: QueryContext) => Math.floor((at + context.tz_offset_minutes * 60_000) / DAY);
  const indexOf = perContext((context) => ({
    days: Map.groupBy(itemsOf(context) ?? [], (item) => dayOf(timeOf(item, context), context)),
    // Every metric of a report asks for the same windows.
    windows: new Map<string, readonly Item[]>(),
  }));
  return (context, { from, to }) => {
    const { days, windows } = indexOf(context);
    const key = `${from}/${to}`;
    const known = windows.get(key);
    if (known) return known;
    const found: Item[][] = [];
    for (let at = from; at < to; at += DAY) found.push(days.get(dayOf(at, context)) ?? []);
    const items = ([] as Item[]).concat(...found);
    windows.set(key, items);
    return items;
  };
}

export function parseTime(at: string | undefined): number {
  return at === undefined ? Number.NaN : Date.parse(at);
}
