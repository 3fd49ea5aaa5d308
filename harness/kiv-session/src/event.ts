import type { SessionSeq } from "@quorvane-ai/kiv-brand";
import type { SessionEvents } from "./session-events.ts";

export type SessionEventType = keyof SessionEvents;

/** The event takes the place of the run of surface nodes from the first to the last seq named here. */
export interface SurfaceReplacement {
  readonly startSeq: SessionSeq;
  readonly endSeq: SessionSeq;
}

/** What a message event does to the surface, the list of messages that the model sees. */
export type SurfaceOp = "append" | SurfaceReplacement;

/** One record of a session's log. Frozen, with everything in it. */
export interface SessionEventOf<Type extends SessionEventType> {
  readonly type: Type;
  /** The place of the event in its log, from 0. */
  readonly seq: SessionSeq;
  /** Milliseconds since the epoch. */
  readonly time: number;
  readonly data: SessionEvents[Type];
  /** On message events, and on no others. */
  readonly surfaceOp?: SurfaceOp;
  /** The earlier events that a message was made from. */
  readonly sourceEventSeqs?: readonly SessionSeq[];
  /** A reader that doesn't know the type may skip the event. */
  readonly ignorable?: true;
}

/** `switch (event.type)` narrows `event.data`. Logs also hold plugin records: see `pluginRecordOf`. */
export type SessionEvent = { [Type in SessionEventType]: SessionEventOf<Type> }[SessionEventType];

const SURFACE_TYPES = [
  "user/message",
  "system/message",
  "developer/message",
  "assistant/message",
  "tool/result",
] as const;

export type SurfaceEventType = (typeof SURFACE_TYPES)[number];
export type SurfaceEvent = SessionEventOf<SurfaceEventType> & { readonly surfaceOp: SurfaceOp };

const surfaceTypes: ReadonlySet<string> = new Set(SURFACE_TYPES);

export function isSurfaceEligibleType(type: string): type is SurfaceEventType {
  return surfaceTypes.has(type);
}

export function isSurfaceEvent<Event extends SessionEvent>(
  event: Event,
): event is Event & { readonly type: SurfaceEventType; readonly surfaceOp: SurfaceOp } {
  return isSurfaceEligibleType(event.type);
}

export function isAppendSurfaceEvent<Event extends SessionEvent>(
  event: Event,
): event is Event & { readonly type: SurfaceEventType; readonly surfaceOp: "append" } {
  return isSurfaceEligibleType(event.type) && event.surfaceOp === "append";
}

export function isReplacementSurfaceEvent<Event extends SessionEvent>(
  event: Event,
): event is Event & { readonly type: SurfaceEventType; readonly surfaceOp: SurfaceReplacement } {
  return isSurfaceEligibleType(event.type) && typeof event.surfaceOp === "object";
}

/** The events that this one was made from. What an event of an unknown type carries under that name means nothing. */
export function eventSources(event: SessionEvent): readonly SessionSeq[] {
  return isSurfaceEligibleType(event.type) ? (event.sourceEventSeqs ?? []) : [];
}
