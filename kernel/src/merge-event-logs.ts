import type { EventEnvelope } from "@plenvaro/contracts";
import type { EventFilter } from "./event-query.ts";

export interface ReadableEventLog {
  read(filter: EventFilter): AsyncIterable<EventEnvelope>;
}

/** Reads two logs as one, in the order of the ids, which is that of time. */
export function mergeEventLogs(base: ReadableEventLog, extra?: ReadableEventLog): ReadableEventLog {
  if (!extra) return base;
  return {
    async *read(filter) {
      const { since = "", limit } = filter;
      const events = [...(await Array.fromAsync(base.read(filter))), ...(await Array.fromAsync(extra.read(filter)))];
      const later = events.filter(({ id }) => id > since);
      yield* later.sort((a, b) => Number(a.id > b.id) - Number(a.id < b.id)).slice(0, limit);
    },
  };
}
