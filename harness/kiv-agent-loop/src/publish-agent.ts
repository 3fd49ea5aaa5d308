import type { AgentHandle, AgentSource, CreateAgentOptions } from "@quorvane-ai/kiv-agent";
import type { Session, SessionWriteHandle } from "@quorvane-ai/kiv-session";
import type { Context } from "@quorvane-ai/trellon";
import { raceAbort, raceAbortCall } from "./abortable.ts";
import { type LoopSurroundings, ReactLoopAgent } from "./react-loop-agent.ts";

/** The stored log of a session that is not published yet. */
export interface StoredLog {
  readonly handle: SessionWriteHandle;
  /** How many of the session's events it holds already. */
  readonly storedCount: number;
}

export interface Publication extends Pick<CreateAgentOptions, "agentOptions" | "setup" | "signal"> {
  readonly session: Session;
  /** Absent where sessions live in memory only. */
  readonly log: StoredLog | undefined;
  readonly source: AgentSource;
  /** The plugin that the agent belongs to. */
  readonly owner: Context;
}

/**
 * The one way in for every session, whether new, stored or forked: its log is stored, the session published, the agent
 * set up, and the agent announced. If anything fails on the way, nothing of it stays.
 */
export async function publishAgent(surroundings: LoopSurroundings, publication: Publication): Promise<AgentHandle> {
  const { ctx } = surroundings;
  const { session, log, source, owner, agentOptions = {}, setup, signal } = publication;
  const { id } = session;
  const agent = new ReactLoopAgent(surroundings, session, agentOptions);
  let isPublished = false;
  let leaveRegistry = (): void => undefined;
  const teardown = inOrder([
    () => agent.dispose(),
    () => isPublished && ctx.sessions.detach(session),
    () => log?.handle.close(),
    // The id stays taken until the log is closed: whoever waits for it can then open the log.
    () => leaveRegistry(),
  ]);
  const forget = surroundings.agentEnds.push(teardown);
  const end = (): Promise<void> => teardown().finally(forget);

  try {
    // A log whose inbox can't be rebuilt fails here, and not with the first message.
    surroundings.inboxes.stateOf(session);
    if (log !== undefined && log.storedCount < session.seq) {
      await raceAbort(log.handle.append(session.snapshotEvents(log.storedCount)), signal, id);
    }
    // Published through the agent's context, the session's events also reach what is mounted there.
    await raceAbortCall(
      () => agent.ctx.sessions.publish(session),
      signal,
      id,
      () => ctx.sessions.detach(session),
    );
    isPublished = true;
    await raceAbortCall(() => setup?.(agent.ctx, agent), signal, id);
    leaveRegistry = ctx.agents.enter(agent);
    await raceAbort(ctx.agents.announce(agent, source, signal), signal, id);
    return { agent, dispose: owner.effect(() => end, `agent ${id}`) };
  } catch (error) {
    // The caller needs to know why there is no agent, more than what else failed on the way out.
    await end().catch((failure: unknown) => ctx.logger.warn(failure));
    throw error;
  }
}

/** One disposal for all callers. A step that fails doesn't keep the later ones from running. */
function inOrder(steps: readonly (() => unknown)[]): () => Promise<void> {
  let disposal: Promise<void> | undefined;
  const run = async (): Promise<void> => {
    const failures: unknown[] = [];
    for (const step of steps) {
      try {
        await step();
      } catch (error) {
        failures.push(error);
      }
    }
    if (failures.length === 1) throw failures[0];
    if (failures.length > 1) throw new AggregateError(failures, "an agent could not be ended cleanly");
  };
  return () => (disposal ??= run());
}
