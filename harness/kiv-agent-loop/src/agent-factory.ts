import type { AgentFactory, CreateAgentOptions } from "@quorvane-ai/kiv-agent";
import { HarnessError } from "@quorvane-ai/kiv-error";
import type { Session, SessionWriteHandle } from "@quorvane-ai/kiv-session";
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
      return publishAgent(surroundings, { source: "startup", ...options, signal, session, log, owner });
    },

    async resume(owner, options) {
      const { resumeSessionId: id } = options;
      const signal = withEnd(options.signal);
      const persistence = ctx.get("sessionPersistence");
      if (persistence === undefined) {
        throw new HarnessError(`session "${id}" can't be resumed: nothing here stores sessions`, "NO_PERSISTENCE");
      }
      const handle = await raceAbortCall(() => persistence.open(id, "write", { signal }), signal, id, closeHandle);
      try {
        const { header, inheritedEventCount } = handle;
        const { events: stored } = await raceAbort(handle.read(0, undefined, { signal }), signal, id);
        const events = [...stored, ...interruptionClosers(stored, inheritedEventCount)];
        const session = ctx.sessions.prepare(id, { header, events, inheritedEventCount });
        const log = { handle, storedCount: stored.length };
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
  return { handle: await raceAbortCall(create, signal, id, closeHandle), storedCount: 0 };
}
