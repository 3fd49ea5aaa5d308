import type { SessionSeq } from "@quorvane-ai/kiv-brand";
import type { SessionEvent } from "./event.ts";
import { type OpenTurnCause, ToolCallRecovery } from "./tool-call-recovery.ts";

/**
 * The events that end a log's open turn: a result for each tool call without one, the end of the step, the end of the
 * turn. They continue the log, at the time of its last event. None if no turn is open.
 */
export function openTurnClosers(events: readonly SessionEvent[], cause: OpenTurnCause): SessionEvent[] {
  const last = events.at(-1);
  const start = events.findLastIndex(({ type }) => type === "turn/start" || type === "turn/end");
  const opening = events[start];
  if (last === undefined || opening?.type !== "turn/start") return [];

  const { turn } = opening.data;
  const recovery = new ToolCallRecovery(cause);
  let openStep: number | undefined;
  for (let index = start + 1; index < events.length; index += 1) {
    const event = events[index];
    if (event === undefined) continue;
    recovery.observe(event);
    if (event.type === "step/start") openStep = event.data.step;
    if (event.type === "step/end") openStep = undefined;
  }

  const { time } = last;
  const closers: SessionEvent[] = recovery.results(last.seq + 1, time);
  const nextSeq = (): SessionSeq => (last.seq + 1 + closers.length) as SessionSeq;
  if (openStep !== undefined) {
    closers.push({ type: "step/end", seq: nextSeq(), time, data: { turn, step: openStep } });
  }
  closers.push({ type: "turn/end", seq: nextSeq(), time, data: { turn, reason: { kind: cause.kind } } });
  return closers;
}

/** The closers for a log whose writer stopped inside a turn. */
export function interruptedTurnClosers(events: readonly SessionEvent[]): SessionEvent[] {
  return openTurnClosers(events, { kind: "interrupted" });
}
