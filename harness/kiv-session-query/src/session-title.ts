import type { SessionEvent, SessionSeq, TitleSource } from "@quorvane-ai/kiv-session";

export interface SessionTitle {
  readonly title: string;
  /** The user messages that it was made from. */
  readonly messageSeqs: readonly SessionSeq[];
  readonly source: TitleSource;
  readonly eventSeq: SessionSeq;
  readonly updatedAt: number;
}

/** The title that a log gives its session, if it gives one. */
export function titleIn(events: readonly SessionEvent[]): SessionTitle | undefined {
  const event = events.findLast(({ type }) => type === "session/title");
  if (event?.type !== "session/title") return undefined;
  return { ...event.data, eventSeq: event.seq, updatedAt: event.time };
}
