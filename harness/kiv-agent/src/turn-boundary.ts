import type { SessionSeq } from "@quorvane-ai/kiv-brand";
import type { Session, StepPosition } from "@quorvane-ai/kiv-session";

export interface StepBoundary extends StepPosition {
  /** "start" while the step is open. */
  readonly kind: "start" | "end";
}

/** Where a session stands between its turns and steps. */
export interface TurnBoundary {
  /** The event that opened the open turn. */
  readonly openTurnStartSeq: SessionSeq | null;
  /** The number of the latest turn. 0 before the first. */
  readonly lastTurn: number;
  readonly lastStepBoundary: StepBoundary | null;
}

/** Reads back from the end of the log, no further than the latest turn with a step. */
export function turnBoundaryOf(session: Session): TurnBoundary {
  let lastStepBoundary: StepBoundary | null = null;
  let lastTurn: number | undefined;
  let openTurnStartSeq: SessionSeq | null = null;
  for (let seq = session.seq - 1; seq >= 0; seq -= 1) {
    const event = session.eventAt(seq);
    if (event?.type === "step/start") lastStepBoundary ??= { kind: "start", ...event.data };
    if (event?.type === "step/end") lastStepBoundary ??= { kind: "end", ...event.data };
    if (event?.type === "turn/start" && lastTurn === undefined) openTurnStartSeq = event.seq;
    if (event?.type === "turn/start" || event?.type === "turn/end") lastTurn ??= event.data.turn;
    if (lastTurn !== undefined && lastStepBoundary !== null) break;
  }
  return { openTurnStartSeq, lastTurn: lastTurn ?? 0, lastStepBoundary };
}
