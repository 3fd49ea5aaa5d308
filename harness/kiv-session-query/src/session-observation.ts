import type { SessionEvent, SessionHeader, SessionLogOffset } from "@quorvane-ai/kiv-session";
import type { ProjectionSnapshot } from "@quorvane-ai/kiv-session-projection";

/** A session as it was at one moment. Whoever gets one disposes of it. */
export interface SessionObservation extends Disposable {
  readonly source: "live" | "prepared";
  readonly header: SessionHeader;
  readonly inheritedEventCount: SessionLogOffset;
  readonly events: readonly SessionEvent[];
  /** The seq of the last event; -1 for an empty log. */
  readonly cursor: number;
  /** Of the stored log that was read. Absent for a live session. */
  readonly revision?: string;
  readonly projections?: ProjectionSnapshot;
  /** The same moment for somebody else, who disposes of it too. */
  retain(): SessionObservation;
}

/** What the observations of one moment share. */
export interface ObservedMoment extends Omit<SessionObservation, "events" | "retain" | typeof Symbol.dispose> {
  readonly readEvents: () => readonly SessionEvent[];
  /** Called for each observation, at its start and at its end. */
  readonly pin?: () => void;
  readonly unpin?: () => void;
}

export function observationOf(moment: ObservedMoment): SessionObservation {
  const { readEvents, pin, unpin, ...facts } = moment;
  let isDisposed = false;
  pin?.();
  return {
    ...facts,
    get events() {
      return readEvents();
    },
    retain() {
      if (isDisposed) throw new Error(`session observation "${facts.header.id}" is disposed`);
      return observationOf(moment);
    },
    [Symbol.dispose]() {
      if (!isDisposed) unpin?.();
      isDisposed = true;
    },
  };
}
