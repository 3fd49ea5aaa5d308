/*
 * Turns the type and data of a new event into content that has no seq or time yet. `eventContent`
 * serves the types that this harness interprets, with their surface metadata, and
 * `pluginRecordContent` serves plugin records.
 */
import type { SessionSeq } from "@quorvane-ai/kiv-brand";
import { snapshotJsonValue } from "@quorvane-ai/kiv-util-values";
import { KNOWN_SESSION_EVENT_TYPES } from "./event-members.ts";
import type { SessionEventType, SurfaceOp } from "./event.ts";
import { assertPluginRecordType } from "./plugin-record.ts";
import type { SessionEvents } from "./session-events.ts";

export interface AppendOptions {
  /** Required on messages, and only there. */
  readonly surfaceOp?: SurfaceOp;
  readonly sourceEventSeqs?: readonly SessionSeq[];
}

/** An event that has no place in a log yet. */
export type SessionEventDraft = {
  [Type in SessionEventType]: AppendOptions & { readonly type: Type; readonly data: SessionEvents[Type] };
}[SessionEventType];

/** The content of a new event, detached from whoever gave it. */
export interface EventContent {
  readonly type: string;
  readonly data: unknown;
  readonly surface?: AppendOptions;
  readonly ignorable?: true;
}

export function eventContent(type: string, data: unknown, options: AppendOptions): EventContent {
  if (!KNOWN_SESSION_EVENT_TYPES.has(type)) {
    throw new Error(`session event "${type}" is of no known type: a log that holds it could not be opened again`);
  }
  // The snapshot cuts the tie to the caller's object, so later changes there can't reach the log.
  // `undefined` means that the data can't be held as JSON.
  const snapshot: unknown = snapshotJsonValue(data);
  if (snapshot === undefined) throw new Error(`session event "${type}" carries non-JSON-serializable data`);
  const { surfaceOp, sourceEventSeqs } = options;
  // Without metadata the `surface` member is left out altogether.
  if (surfaceOp === undefined && sourceEventSeqs === undefined) return { type, data: snapshot };
  // Spreading `false` adds nothing, so an option that wasn't given leaves no key behind.
  const surface = snapshotJsonValue({
    ...(surfaceOp !== undefined && { surfaceOp }),
    ...(sourceEventSeqs !== undefined && { sourceEventSeqs }),
  });
  if (surface === undefined) {
    throw new Error(`session event "${type}" carries non-JSON-serializable surface metadata`);
  }
  return { type, data: snapshot, surface };
}

export function pluginRecordContent(type: string, data: unknown): EventContent {
  assertPluginRecordType(type);
  const snapshot: unknown = snapshotJsonValue(data);
  if (snapshot === undefined) throw new Error(`plugin record "${type}" carries non-JSON-serializable data`);
  // The mark is what lets `isReadable` accept a type that has no data rule.
  return { type, data: snapshot, ignorable: true };
}
