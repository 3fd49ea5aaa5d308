import type { SessionSeq } from "@quorvane-ai/kiv-brand";
import type { SessionEvent } from "./event.ts";
import type { TitleSource } from "./session-events.ts";

export interface SessionTitle {
  readonly title: string;
  /** The user messages that it was made from. */
  readonly messageSeqs: readonly SessionSeq[];
  readonly source: TitleSource;
  readonly eventSeq: SessionSeq;
  readonly updatedAt: number;
}

/** The title that a log gives its session, if it gives one. */
export function foldSessionTitle(events: readonly SessionEvent[]): SessionTitle | undefined {
  const event = events.findLast(({ type }) => type === "session/title");
  if (event?.type !== "session/title") return undefined;
  return { ...event.data, eventSeq: event.seq, updatedAt: event.time };
}
