import type { SessionEvent, SessionEventOf } from "@quorvane-ai/kiv-session";

export interface ConsumedWork {
  /** The end of the last turn that did something. */
  readonly end?: SessionEventOf<"turn/end">;
  /** After that end, waiting input was cancelled before it ever ran. */
  readonly droppedUnrun: boolean;
}

/** What came of the input that an agent was given over a run of events. */
export function foldConsumedWork(events: Iterable<SessionEvent>): ConsumedWork {
  let openTurn: number | undefined;
  const stepped = new Set<number>();
  const claimed = new Set<number>();
  let end: SessionEventOf<"turn/end"> | undefined;
  let droppedUnrun = false;

  for (const event of events) {
    if (event.type === "turn/start") openTurn = event.data.turn;
    if (event.type === "step/start") stepped.add(event.data.turn);
    if (event.type === "agent/inbox/spliced" && event.data.removedCount !== undefined) {
      const { outcome, inserted } = event.data;
      if (outcome === "canceled") droppedUnrun ||= inserted.length === 0;
      else if (openTurn !== undefined) claimed.add(openTurn);
    }
    if (event.type !== "turn/end") continue;
    openTurn = undefined;
    const { turn, reason } = event.data;
    // Input that a turn took and never brought to a step must not read as success, whatever kind of end comes up later.
    if (stepped.delete(turn) || (claimed.delete(turn) && reason.kind !== "completed")) {
      end = event;
      droppedUnrun = false;
    }
  }
  return { ...(end !== undefined && { end }), droppedUnrun };
}
