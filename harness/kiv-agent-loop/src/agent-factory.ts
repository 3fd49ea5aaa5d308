/*
 * Prepares a session and the write handle of its log, then hands both to publishAgent, which makes
 * the agent. A new session is prepared first and its log created after it. A resumed one goes the
 * other way: the log is opened and read, and the session rebuilt from its events. Every wait on
 * storage is raced against the caller's signal joined with the end of the loop.
 */
import type { AgentFactory, CreateAgentOptions } from "@quorvane-ai/kiv-agent";
import { HarnessError } from "@quorvane-ai/kiv-error";
import {
  type Session,
  type SessionEvent,
  SessionPersistenceCorruptionError,
  type SessionWriteHandle,
} from "@quorvane-ai/kiv-session";
import type { Context } from "@quorvane-ai/trellon";
import { raceAbort, raceAbortCall } from "./abortable.ts";
import { interruptionClosers } from "./interrupted-log.ts";
import { publishAgent, type StoredLog } from "./publish-agent.ts";
import type { LoopSurroundings } from "./react-loop-agent.ts";

const closeHandle = (handle: SessionWriteHandle | undefined): unknown => handle?.close();

/** What new and stored sessions have ahead of their common way in. */
export function createAgentFactory(surroundings: LoopSurroundings): AgentFactory {
  const { ctx, ended } = surroundings;
  const withEnd = (signal?: AbortSignal): AbortSignal => (signal ? AbortSignal.any([signal, ended]) : ended);

  return {
    async create(owner, options) {
      const signal = withEnd(options.signal);
      const session = preparedSession(ctx, options);
      const log = await createStoredSession(ctx, session, signal);
      // The joined signal has to come after the options, or the caller's own would replace it and
      // the end of the loop would go unnoticed. A source in the options wins over "startup".
      return publishAgent(surroundings, { source: "startup", ...options, signal, session, log, owner });
    },

    async resume(owner, options) {
      const { resumeSessionId: id } = options;
      const signal = withEnd(options.signal);
      const persistence = ctx.get("sessionPersistence");
      if (persistence === undefined) {
        throw new HarnessError(`session "${id}" can't be resumed: nothing here stores sessions`, "NO_PERSISTENCE");
      }
      // A handle that arrives after the abort is closed, as nobody else would hold it.
      const handle = await raceAbortCall(() => persistence.open(id, "write", { signal }), signal, id, closeHandle);
      try {
        const { events: stored } = await raceAbort(handle.read(0, undefined, { signal }), signal, id);
        const session = restoredSession(ctx, handle, stored);
        // Closers added by restoredSession don't count as stored. With 10 events read and 2
        // closers, publishAgent appends from 10 on.
        const log = { handle, storedCount: stored.length };
        // Without the await, a failure to publish would bypass the catch below.
        return await publishAgent(surroundings, { ...options, signal, session, log, owner, source: "resume" });
      } catch (error) {
        await handle.close();
        throw error;
      }
    },
  };
}

function preparedSession(ctx: Context, options: CreateAgentOptions): Session {
  if ("session" in options) return options.session;
  const { sessionId, meta } = options;
  return ctx.sessions.prepare(sessionId, meta === undefined ? {} : { meta });
}

/** Stored events are checked one by one. Whether they fit together shows only here. */
function restoredSession(ctx: Context, handle: SessionWriteHandle, stored: readonly SessionEvent[]): Session {
  const { id, header, inheritedEventCount } = handle;
  try {
    // The closers have to be in place before the session is prepared, so that it doesn't start
    // with a turn or compaction still open.
    const events = [...stored, ...interruptionClosers(stored, inheritedEventCount)];
    return ctx.sessions.prepare(id, { header, events, inheritedEventCount });
  } catch (cause) {
    throw new SessionPersistenceCorruptionError(`stored session "${id}" failed validation: ${String(cause)}`, {
      cause,
    });
  }
}

/** Takes ownership of the log that a new session is going to have. None where sessions live in memory only. */
async function createStoredSession(
  ctx: Context,
  session: Session,
  signal: AbortSignal,
): Promise<StoredLog | undefined> {
  const persistence = ctx.get("sessionPersistence");
  if (persistence === undefined) return undefined;
  const { header, id, inheritedEventCount } = session;
  const create = () => persistence.create(header, { inheritedEventCount, signal });
  // Nothing is written yet, so publishAgent appends whatever events the session already has.
  return { handle: await raceAbortCall(create, signal, id, closeHandle), storedCount: 0 };
}
