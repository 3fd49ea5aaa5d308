import type { Plugin } from "@quorvane-ai/trellon";
import { isPlainRecord } from "@quorvane-ai/trellon-volatile";

/**
 * Marks plugin classes whose config holds entry rows: `true` when all of it does, else the names of the members that do.
 * Rows are handed over as written, since each entry evaluates its own expressions.
 */
export const groupKey: unique symbol = Symbol.for("trellon.group");

interface GroupPlugin {
  [groupKey]?: true | readonly string[];
  /** The config of an entry whose row has none. */
  initial?: unknown;
}

export function holdsEntries(plugin: Plugin): boolean {
  return (plugin as GroupPlugin)[groupKey] !== undefined;
}

/** The plugin's config from an entry's row, with the expressions evaluated that are the entry's own. */
export async function configFor(
  plugin: Plugin,
  written: unknown,
  interpolate: (value: unknown) => Promise<unknown>,
): Promise<unknown> {
  const { [groupKey]: rows, initial } = plugin as GroupPlugin;
  if (rows === true) return written ?? initial;
  if (!rows || !isPlainRecord(written)) return interpolate(written);
  const members = Object.entries(written);
  const literal = members.filter(([key]) => rows.includes(key));
  const evaluated = await interpolate(Object.fromEntries(members.filter(([key]) => !rows.includes(key))));
  return { ...(evaluated as object), ...Object.fromEntries(literal) };
}
