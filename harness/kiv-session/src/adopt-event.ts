import { isCount, isJsonObject, snapshotJsonValue } from "@quorvane-ai/kiv-util-values";
import { isReadable, validateSessionEventData } from "./event-members.ts";
import type { SessionEvent } from "./event.ts";
import { freezeJson } from "./freeze-json.ts";
import { validateSurfaceMetadata } from "./surface-op.ts";
import type { UncheckedEvent } from "./unchecked-event.ts";

const ENVELOPE = new Set(["type", "seq", "time", "data", "surfaceOp", "sourceEventSeqs", "ignorable"]);

/**
 * The events that are checked and frozen, and so pass for good. An event goes through several doors on its way from a
 * file into a session, and from there into forks.
 */
const adopted = new WeakSet<object>();

/** Makes an event that was read from storage part of a log: the same object, checked and frozen. */
export function adoptSessionEvent(event: UncheckedEvent): SessionEvent {
  if (adopted.has(event)) return event as unknown as SessionEvent;
  validateSessionEventData(event, `session event at seq ${event.seq}`);
  validateSurfaceMetadata(event);
  return sealEvent(event);
}

/** The same for an event that a new session begins with. It may come from anywhere, so the log takes a copy. */
export function adoptSeedEvent(candidate: unknown, index: number): SessionEvent {
  if (isJsonObject(candidate) && adopted.has(candidate)) return candidate as unknown as SessionEvent;
  const event: unknown = snapshotJsonValue(candidate);
  assertSessionEventEnvelope(event, index);
  if (!isReadable(event)) throw new Error(`seed event at index ${index} is of the unknown type "${event.type}"`);
  validateSurfaceMetadata(event);
  return sealEvent(event);
}

/** Freezes an event that passed all checks. */
export function sealEvent(event: UncheckedEvent): SessionEvent {
  freezeJson(event);
  adopted.add(event);
  return event as unknown as SessionEvent;
}

/** Checks one of the events that a new session is to begin with. */
export function assertSessionEventEnvelope(candidate: unknown, index: number): asserts candidate is UncheckedEvent {
  if (!hasEnvelope(candidate)) throw new Error(`seed event at index ${index} has an invalid event envelope`);
  validateSessionEventData(candidate, `seed ${candidate.type} at index ${index}`);
}

function hasEnvelope(candidate: unknown): candidate is UncheckedEvent {
  if (!isJsonObject(candidate)) return false;
  return (
    Object.keys(candidate).every((name) => ENVELOPE.has(name)) &&
    typeof candidate.type === "string" &&
    isCount(candidate.seq) &&
    Number.isSafeInteger(candidate.time) &&
    candidate.data !== undefined &&
    (candidate.ignorable === undefined || candidate.ignorable === true)
  );
}
