/** The keys of these tables are ids and names that people typed, so "constructor" must find nothing. */
export function entryOf<Value>(table: Record<string, Value> | undefined, key: string): Value | undefined {
  return table && Object.hasOwn(table, key) ? table[key] : undefined;
}

export function withoutEntry<Value>(table: Record<string, Value> | undefined, key: string): Record<string, Value> {
  return Object.fromEntries(Object.entries(table ?? {}).filter(([name]) => name !== key));
}
