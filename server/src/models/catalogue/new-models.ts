export interface NewModelRecord {
  /** The user has looked at these. */
  seen: string[];
  /** These have been announced. */
  notified: string[];
  notice?: { models: string[]; at: string };
}

/** Changes the record, and answers whether anything was new. The first reading of a catalogue is `quiet`: it is no news. */
export function noteNewModels(record: NewModelRecord, known: readonly string[], at: string, quiet = false): boolean {
  const fresh = [...new Set(known).difference(new Set([...record.seen, ...record.notified]))];
  if (fresh.length === 0) return false;
  record.notified.push(...fresh);
  const unseen = (record.notice?.models ?? []).filter((model) => !record.seen.includes(model));
  if (!quiet) record.notice = { models: [...new Set([...unseen, ...fresh])], at };
  return true;
}
