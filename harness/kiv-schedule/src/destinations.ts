/*
 * Turns the target that a request names into the form a task stores, checks that form, and later
 * finds or creates the live agent that a delivery goes to. A request passes through `storedForm`
 * and then `validateTarget`, which inspect sessions but start none; `open` is the path that
 * creates or resumes one. A `session` target must exist beforehand, a `new_once` target gets its
 * id when it is stored, and a `new` target gets one when a delivery is opened. The class holds
 * nothing but the context, so each answer reflects the sessions and services of that moment.
 */
import { type Agent, delegationDepthOf } from "@quorvane-ai/kiv-agent";
import { SessionId } from "@quorvane-ai/kiv-brand";
import { errorChain } from "@quorvane-ai/kiv-llm";
import {
  formatScheduleLocalTime,
  invalidRule,
  ScheduleInputError,
  type ScheduleTarget,
  type ScheduleTask,
  type SessionCreation,
} from "@quorvane-ai/kiv-schedule-records";
import type {} from "@quorvane-ai/kiv-session";
import type {} from "@quorvane-ai/kiv-session-title";
import { randomUUID } from "@quorvane-ai/kiv-util-crypto";
import type { Context } from "@quorvane-ai/trellon";
import type { RequestedTarget } from "./requests.ts";

/** What the schedule asks of the service `sessionController`. Without one, only live sessions get deliveries. */
export interface SessionProvider {
  /** Settles when the session has a live agent: created, resumed or reused. */
  create(request: SessionCreation & { readonly sessionId: SessionId }): Promise<unknown>;
}

/**
 * The part of the service `workspaceRegistry` that is used here. A path may resolve to nothing,
 * and then there is no Workspace to join.
 */
interface WorkspaceRegistry {
  readonly archivedSessionIds: readonly SessionId[];
  resolveByPath(path: string): Promise<{ attachSession(id: SessionId): Promise<unknown> } | undefined>;
}

/** The sessions that tasks deliver to: checked when a task is armed, and opened when it is due. */
export class Destinations {
  private readonly ctx: Context;

  constructor(ctx: Context) {
    this.ctx = ctx;
  }

  /** The destination to store. It activates no session. */
  async resolveTarget(requested: RequestedTarget, signal?: AbortSignal): Promise<ScheduleTarget> {
    const target = storedForm(requested);
    await this.validateTarget(target, signal);
    return target;
  }

  /**
   * Throws unless the target can be stored for deliveries. A `new` target names no session, so it
   * only needs something that can create one. The archive test comes before the depth, because an
   * archived session is refused whether or not it is live.
   */
  async validateTarget(target: ScheduleTarget, signal?: AbortSignal): Promise<void> {
    if (target.kind === "new") return this.requireSessionCreation();
    if (this.isArchived(target.sessionId)) throw invalidRule(`target Session "${target.sessionId}" is archived.`);
    const depth = await this.depthOf(target.sessionId, signal);
    if (depth === undefined) {
      // A `new_once` target has an id before it has a session, so finding neither a live nor a
      // stored one is normal until the first delivery.
      if (target.kind === "new_once") return this.requireSessionCreation();
      throw invalidRule(`target Session "${target.sessionId}" does not exist.`);
    }
    // Depth 0 passes, and so does a stored header that records no depth. From 1 on the session
    // belongs to a delegated subagent.
    if (depth > 0) {
      throw new ScheduleInputError(
        "subagent_session",
        "A delegated subagent's Session cannot receive scheduled tasks.",
      );
    }
  }

  /**
   * Without a registry no session counts as archived.
   */
  isArchived(sessionId: SessionId): boolean {
    return this.workspaces?.archivedSessionIds.includes(sessionId) ?? false;
  }

  /** Whether this process can deliver there. */
  isReachable(target: ScheduleTarget): boolean {
    if (target.kind === "new") return this.provider !== undefined;
    if (this.isArchived(target.sessionId)) return false;
    // A live agent can take a delivery even where nothing can create sessions. A session that is
    // only stored needs the provider to resume it.
    return this.provider !== undefined || this.ctx.agents.get(target.sessionId) !== undefined;
  }

  /** The live agent for a task's next delivery. A delivery that is tried again gets the session of the first try. */
  async open(task: ScheduleTask): Promise<Agent> {
    const { target, pendingDelivery } = task;
    if (target.kind === "session") return this.activate(target.sessionId);
    // For `new`, an id is made only when no pending delivery has recorded one. A `new_once` id
    // comes from the stored target, so repeated tries lead to one session.
    const sessionId =
      target.kind === "new_once" ? target.sessionId : (pendingDelivery?.targetSessionId ?? newSessionId());
    const agent = this.ctx.agents.get(sessionId) ?? (await this.createAgent(sessionId, target.create));
    // This and the naming also run when the agent was live already. Both log their failures
    // instead of throwing, so neither can stop the delivery.
    await this.joinWorkspace(sessionId, target.create.cwd);
    this.nameSession(agent, task);
    return agent;
  }

  /**
   * Looked up at each use, so a service that comes or goes later is noticed. The cast checks
   * nothing at run time.
   */
  private get provider(): SessionProvider | undefined {
    return this.ctx.get("sessionController") as SessionProvider | undefined;
  }

  private get workspaces(): WorkspaceRegistry | undefined {
    return this.ctx.get("workspaceRegistry") as WorkspaceRegistry | undefined;
  }

  private requireSessionCreation(): void {
    if (this.provider === undefined)
      throw invalidRule("New Sessions cannot be created here; deliver to an existing one.");
  }

  private async createAgent(sessionId: SessionId, spec: SessionCreation): Promise<Agent> {
    if (this.provider === undefined) throw new Error("schedule: no Session creation provider");
    await this.provider.create({ sessionId, ...spec });
    const agent = this.ctx.agents.get(sessionId);
    // What `create` settles with is ignored. The agent has to be found under the requested id, or
    // the delivery fails here.
    if (agent === undefined) throw new Error(`schedule: Session ${sessionId} has no live agent`);
    return agent;
  }

  /** A stored session is resumed where it was recorded. One that has gone is not made anew. */
  private async activate(sessionId: SessionId): Promise<Agent> {
    const live = this.ctx.agents.get(sessionId);
    if (live !== undefined) return live;
    const stored = await this.ctx.sessionPersistence.stat(sessionId);
    if (stored === undefined) throw invalidRule(`target Session "${sessionId}" does not exist.`);
    const { cwd } = stored.header;
    // Only the recorded directory is passed on, and a header without one leaves the key out.
    return this.createAgent(sessionId, cwd === undefined ? {} : { cwd });
  }

  /** Nothing for a session that is neither live nor stored. */
  private async depthOf(sessionId: SessionId, signal?: AbortSignal): Promise<number | undefined> {
    const live = this.ctx.agents.get(sessionId);
    if (live !== undefined) return delegationDepthOf(live);
    try {
      const stored = await this.ctx.sessionPersistence.stat(sessionId, { signal });
      // A missing session stays undefined while a missing depth becomes 0, so the caller can tell
      // "not there" from "not delegated".
      return stored && (stored.header.delegationDepth ?? 0);
    } catch (cause) {
      // A cancelled call must end as cancelled, not as a complaint about the target.
      signal?.throwIfAborted();
      const message = `target Session "${sessionId}" does not exist or cannot be inspected.`;
      throw new ScheduleInputError("invalid_rule", message, { cause });
    }
  }

  private async joinWorkspace(sessionId: SessionId, cwd: string | undefined): Promise<void> {
    if (cwd === undefined) return;
    try {
      // No registry, or no Workspace at the path, ends quietly. Only a throw is logged.
      await (await this.workspaces?.resolveByPath(cwd))?.attachSession(sessionId);
    } catch (error) {
      const warning = `schedule: Session ${sessionId} did not join the Workspace at ${cwd}: ${errorChain(error)}`;
      this.ctx.logger.warn("%s", warning);
    }
  }

  private nameSession({ id, session }: Agent, { record, target }: ScheduleTask): void {
    try {
      const titles = this.ctx.get("sessionTitle");
      // A title that is already set is kept, so later deliveries into the session don't rename it.
      if (titles === undefined || titles.get(session) !== undefined) return;
      // Sixteen characters reach through the minutes of a time written as YYYY-MM-DDTHH:MM.
      const minute = formatScheduleLocalTime(record, new Date().toISOString()).slice(0, 16).replace("T", " ");
      // One task with a `new` target opens many sessions, and the minute tells them apart.
      titles.rename(session, target.kind === "new" ? `${record.title} · ${minute}` : record.title);
    } catch (error) {
      this.ctx.logger.warn("%s", `schedule: Session ${id} was not named: ${errorChain(error)}`);
    }
  }
}

/** The session that a task delivers to, unless it opens another one each time. */
export function sessionOf({ target }: ScheduleTask): SessionId | undefined {
  return target.kind === "new" ? undefined : target.sessionId;
}

/**
 * Copies fields by name, so whatever else a request carries is not stored.
 */
function storedForm(requested: RequestedTarget): ScheduleTarget {
  const { kind } = requested;
  if (kind === "session") return { kind, sessionId: requested.sessionId };
  // Types are gone at run time, so a kind outside the union ends here instead of in the table.
  if (kind !== "new" && kind !== "new_once") throw new Error(`schedule: unknown target ${JSON.stringify(kind)}`);
  const { cwd, agentPreset } = requested.create ?? {};
  // The truthiness tests below would drop an empty string silently, so it has to be refused first.
  if (cwd === "" || agentPreset === "") {
    throw invalidRule("target create cwd and agentPreset must be non-empty when present.");
  }
  // Absent fields leave no key: a request with only a `cwd` gives an object with only `cwd`, and
  // one without `create` gives {}.
  const create = { ...(cwd && { cwd }), ...(agentPreset && { agentPreset }) };
  // The id exists before its session does. Each call makes another, so asking for `new_once` again
  // in an edit leads to a different session.
  return kind === "new" ? { kind, create } : { kind, sessionId: newSessionId(), create };
}

function newSessionId(): SessionId {
  return SessionId(`session-${randomUUID()}`);
}
