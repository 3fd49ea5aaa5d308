/*
 * Works out from a session's log which events the model sees, which were replaced, and how events
 * hang together. A single fold of the log yields the surface and its replacements, and
 * analyzeEventLog turns these into records and lookup maps that the other functions read. An event
 * is looked up by using its seq as the index in the list, so callers must pass the whole log from
 * seq 0. Failures come out as SessionQueryError.
 */
import {
  currentSessionMessageProjections,
  eventSources,
  foldSurface,
  isSurfaceEvent,
  type SessionEvent,
  type SessionId,
  type SessionSeq,
  type SurfaceFold,
} from "@quorvane-ai/kiv-session";
import { messageOf, SessionQueryError } from "./query-error.ts";

/** Whether the model sees an event: now, no longer, or never. */
export type SurfaceClass = "current" | "shadowed" | "log-only";

export interface EventRecord {
  readonly sessionId: SessionId;
  readonly seq: SessionSeq;
  readonly type: string;
  readonly time: number;
  readonly surface: SurfaceClass;
}

export interface EventLogAnalysis {
  readonly records: readonly EventRecord[];
  /** What the model sees, in order. */
  readonly nodes: readonly SessionSeq[];
  /** By the seq of a replacement, what it took off the surface. */
  readonly replacedEventSeqs: ReadonlyMap<SessionSeq, readonly SessionSeq[]>;
  /** By the seq of an event that was taken off the surface, what replaced it. */
  readonly replacedBy: ReadonlyMap<SessionSeq, SessionSeq>;
}

export interface EventTrace {
  readonly target: EventRecord;
  readonly replacedBy?: SessionSeq;
  /** What replaced the event, then what replaced that, and so on. */
  readonly replacementChain: readonly SessionSeq[];
  readonly replacedEventSeqs: readonly SessionSeq[];
  readonly sourceEventSeqs: readonly SessionSeq[];
  /** Later events that were made from this one. */
  readonly derivedEventSeqs: readonly SessionSeq[];
}

/**
 * A replacement at seq 9 that shadows 3 and 4 gives 9 → [3, 4] in one map, and 3 → 9 and 4 → 9 in
 * the other.
 */
export function analyzeEventLog(sessionId: SessionId, events: readonly SessionEvent[]): EventLogAnalysis {
  const { nodes, replacements } = surfaceOf(events);
  const replacedEventSeqs = new Map(replacements.map(({ seq, shadowedSeqs }) => [seq, shadowedSeqs]));
  const replacedBy = new Map(replacements.flatMap(({ seq, shadowedSeqs }) => shadowedSeqs.map((gone) => [gone, seq])));
  const current = new Set(nodes);
  const records = events.map(({ seq, type, time }): EventRecord => {
    // The surface is asked first, so an event that stands on it is "current" whatever the maps
    // say. One that is in neither place is "log-only".
    const surface = current.has(seq) ? "current" : replacedBy.has(seq) ? "shadowed" : "log-only";
    return { sessionId, seq, type, time, surface };
  });
  return { records, nodes, replacedEventSeqs, replacedBy };
}

/** The events that the model sees, in the order in which it does. */
export function currentSurfaceEvents(sessionId: SessionId, events: readonly SessionEvent[]): SessionEvent[] {
  // The nodes are seqs, not events. Each is checked against the event found at that index, so a
  // log with gaps fails instead of giving the wrong event.
  return analyzeEventLog(sessionId, events).nodes.map((seq) => {
    const event = events[seq];
    if (event?.seq === seq && isSurfaceEvent(event)) return event;
    throw invalidSurface(`current node ${seq} is not a surface event`);
  });
}

export function traceEvent(sessionId: SessionId, events: readonly SessionEvent[], seq: number): EventTrace {
  // Comes before the fold, so that a seq that is negative, fractional or past the end is reported
  // as not found.
  const event = eventAt(sessionId, events, seq);
  const { records, replacedBy, replacedEventSeqs } = analyzeEventLog(sessionId, events);
  const target = records[seq] ?? eventNotFound(sessionId, seq);
  const replacementChain: SessionSeq[] = [];
  // If 3 was replaced by 9 and 9 by 12, the chain of 3 is [9, 12]. It ends at the event that
  // nothing has replaced.
  for (let next = replacedBy.get(event.seq); next !== undefined; next = replacedBy.get(next)) {
    replacementChain.push(next);
  }
  const [replacement] = replacementChain;
  // replacedBy is left out, not set to undefined, when nothing replaced the event. Derived events
  // are only the direct ones: what was made from a derived event is not listed.
  return {
    target,
    ...(replacement !== undefined && { replacedBy: replacement }),
    replacementChain,
    replacedEventSeqs: replacedEventSeqs.get(event.seq) ?? [],
    sourceEventSeqs: eventSources(event),
    derivedEventSeqs: events
      .slice(seq + 1)
      .filter((later) => eventSources(later).includes(event.seq))
      .map((later) => later.seq),
  };
}

export function eventAt(sessionId: SessionId, events: readonly SessionEvent[], seq: number): SessionEvent {
  const event = events[seq];
  return event?.seq === seq ? event : eventNotFound(sessionId, seq);
}

/**
 * Returns never, so that it can stand in an expression where an event or a record is needed.
 */
function eventNotFound(sessionId: SessionId, seq: number): never {
  const message = `session "${sessionId}" has no event at seq ${seq}`;
  throw new SessionQueryError(message, "SESSION_QUERY_EVENT_NOT_FOUND");
}

function surfaceOf(events: readonly SessionEvent[]): SurfaceFold {
  try {
    return foldSurface(events, currentSessionMessageProjections);
  } catch (cause) {
    throw invalidSurface(messageOf(cause), { cause });
  }
}

function invalidSurface(fault: string, options?: ErrorOptions): SessionQueryError {
  return new SessionQueryError(`invalid session surface: ${fault}`, "SESSION_QUERY_INVALID_SURFACE", options);
}
