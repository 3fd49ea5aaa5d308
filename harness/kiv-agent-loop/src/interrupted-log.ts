import { interruptedTurnClosers, type SessionEvent, type SessionSeq } from "@quorvane-ai/kiv-session";

/**
 * The events that end what was under way when a log's writer stopped. They continue the log. The first
 * `inheritedEventCount` events are another session's, and what is open there is no business of this one.
 */
export function interruptionClosers(events: readonly SessionEvent[], inheritedEventCount: number): SessionEvent[] {
  const compactionEnd = openCompactionEnd(events, inheritedEventCount);
  // The compaction ends first: it belongs to the turn that may be open.
  if (compactionEnd === undefined) return interruptedTurnClosers(events);
  return [compactionEnd, ...interruptedTurnClosers([...events, compactionEnd])];
}

/** Without its end, a compaction would keep every later one from starting. */
function openCompactionEnd(events: readonly SessionEvent[], inheritedEventCount: number): SessionEvent | undefined {
  const last = events.at(-1);
  const bracket = events.findLast(({ type }) => type === "compaction/start" || type === "compaction/end");
  if (last === undefined || bracket?.type !== "compaction/start" || bracket.seq < inheritedEventCount) return undefined;
  const error = { message: "the harness stopped during the compaction", code: "INTERRUPTED" };
  return {
    type: "compaction/end",
    seq: (last.seq + 1) as SessionSeq,
    time: last.time,
    data: { ...bracket.data, error },
  };
}
