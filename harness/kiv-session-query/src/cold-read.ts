import {
  interruptedTurnClosers,
  type PersistenceOptions,
  type SessionEvent,
  type SessionHeader,
  type SessionId,
  type SessionLogOffset,
  type SessionPersistence,
  type SessionReadHandle,
  type StoredSessionEvents,
} from "@quorvane-ai/kiv-session";

export interface LoadedSession {
  readonly header: SessionHeader;
  readonly inheritedEventCount: SessionLogOffset;
  /** The whole log: each event stands at its seq. */
  readonly events: readonly SessionEvent[];
  /** What the backend says of the events that it stored. */
  readonly eventState?: unknown;
}

/** Reads a stored session. A turn that was interrupted is ended here; the stored log stays as it is. */
export async function readColdSessionLog(
  persistence: SessionPersistence,
  sessionId: SessionId,
  signal?: AbortSignal,
): Promise<LoadedSession> {
  const options = signal && { signal };
  const handle = await persistence.open(sessionId, "read", options);
  const { events, eventState } = await readAndClose(handle, options);
  const { header, inheritedEventCount } = handle;
  return { header, inheritedEventCount, events: [...events, ...interruptedTurnClosers(events)], eventState };
}

async function readAndClose(
  handle: SessionReadHandle,
  options: PersistenceOptions | undefined,
): Promise<StoredSessionEvents> {
  let read: StoredSessionEvents;
  try {
    read = await handle.read(0, undefined, options);
  } catch (error) {
    await handle.close().catch(() => undefined); // The read's failure says more.
    throw error;
  }
  await handle.close();
  return read;
}
