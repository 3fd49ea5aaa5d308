import {
  type Agent,
  type AgentDispatcher,
  agentEvents,
  AgentModel,
  type AgentOptions,
  type AgentStatus,
  abortedCancelCause,
  type CancelOptions,
  type InboxState,
  type RecordedSelections,
  turnBoundaryOf,
} from "@quorvane-ai/kiv-agent";
import { HarnessError } from "@quorvane-ai/kiv-error";
import type { UserMessage } from "@quorvane-ai/kiv-llm";
import { createScope, type Scope } from "@quorvane-ai/kiv-scope";
import type { CancelCause, Session, SessionId } from "@quorvane-ai/kiv-session";
import type { ProjectionHandle } from "@quorvane-ai/kiv-session-projection";
import type { Context, DisposableList } from "@quorvane-ai/trellon";
import { ReactLoopInbox } from "./react-loop-inbox.ts";
import type { Turn } from "./running-turn.ts";
import { runTurn } from "./turn.ts";

/** What all agents of a loop have in common. */
export interface LoopSurroundings {
  /** The loop's own context. */
  readonly ctx: Context;
  readonly selections: ProjectionHandle<RecordedSelections>;
  readonly inboxes: ProjectionHandle<InboxState>;
  readonly maxParallelToolCalls: number;
  /** Fires when the loop ends. */
  readonly ended: AbortSignal;
  /** Ends each of its agents, the finished and the unfinished ones. */
  readonly agentEnds: DisposableList<() => Promise<void>>;
}

interface Activity {
  readonly abort: AbortController;
  /** A message came that this activity won't answer: the driver starts again afterwards. */
  wakeRequested: boolean;
}

interface Running extends Activity {
  readonly kind: "running";
  turn: number;
  /** The open turn has a steering message that no step has claimed yet. */
  steered: boolean;
  /** A turn has failed, and the driver ends with it. */
  failed: boolean;
}

interface Maintenance extends Activity {
  readonly kind: "maintenance";
  readonly lastTurn: number;
}

type Phase = { readonly kind: "idle"; readonly lastTurn: number } | Running | Maintenance;

/**
 * An agent that answers its inbox turn by turn. Its phase is the only lock: it either runs turns, or is reserved for a
 * maintenance job, or is idle.
 */
export class ReactLoopAgent implements Agent {
  readonly id: SessionId;
  readonly session: Session;
  readonly ctx: Context;
  readonly options: AgentOptions;
  readonly model: AgentModel;
  readonly inbox: ReactLoopInbox;
  private readonly surroundings: LoopSurroundings;
  private readonly scope: Scope;
  private readonly dispatch: AgentDispatcher;
  private readonly lifetime = new AbortController();
  private phase: Phase;
  /** Settles with the current activity, and never fails. */
  private activity: Promise<void> | undefined;

  constructor(surroundings: LoopSurroundings, session: Session, options: AgentOptions) {
    const { ctx, inboxes, selections } = surroundings;
    this.id = session.id;
    this.session = session;
    this.options = options;
    this.surroundings = surroundings;
    this.scope = createScope(ctx, this);
    this.ctx = this.scope.ctx;
    this.dispatch = agentEvents(ctx, this);
    this.model = new AgentModel(() => selections.stateOf(session), session, options);
    this.inbox = new ReactLoopInbox(session, () => inboxes.stateOf(session), this.dispatch);
    this.phase = { kind: "idle", lastTurn: turnBoundaryOf(session).lastTurn };
  }

  get status(): AgentStatus {
    return this.phase.kind === "running" ? "running" : "idle";
  }

  followup(message: UserMessage): void {
    const wakeAfterAbort = this.isEnding();
    this.inbox.append("next-turn", message);
    this.wakeDriver(wakeAfterAbort);
  }

  steer(message: UserMessage): void {
    const wakeAfterAbort = this.isEnding();
    this.inbox.append("next-step", message);
    if (this.phase.kind === "running") this.phase.steered = true;
    this.wakeDriver(wakeAfterAbort);
  }

  inject(message: UserMessage): void {
    this.inbox.append("next-step", message);
  }

  cancel(cause: CancelCause, { keepInbox = false }: CancelOptions = {}): void {
    // Clearing the inbox appends to the log, and so may the listeners of the abort.
    this.session.whenAppendable(() => {
      if (this.phase.kind !== "idle") this.phase.abort.abort(cause);
      if (!keepInbox) this.inbox.clear();
    });
  }

  async whenIdle(): Promise<void> {
    while (this.activity !== undefined) await this.activity;
  }

  runMaintenance<Result>(job: (signal: AbortSignal) => Result | Promise<Result>): Promise<Result> {
    if (this.lifetime.signal.aborted) throw new HarnessError(`agent "${this.id}" is disposed`, "AGENT_DISPOSED");
    if (this.phase.kind !== "idle") {
      throw new HarnessError(`agent "${this.id}" already has active work`, "AGENT_BUSY");
    }
    const { lastTurn } = this.phase;
    const phase: Maintenance = { kind: "maintenance", abort: new AbortController(), lastTurn, wakeRequested: false };
    this.phase = phase;
    const work = Promise.try(job, phase.abort.signal).finally(() => this.rest(phase, lastTurn));
    this.activity = work.then(
      () => undefined,
      () => undefined,
    );
    return work;
  }

  /** Ends the agent for good. What waits for it stays in the log, for the next agent of this session. */
  async dispose(): Promise<void> {
    this.lifetime.abort();
    this.cancel({ kind: "disposed" }, { keepInbox: true });
    // A tool may end its own agent and wait for this: a cancelled turn doesn't wait for its tools and listeners.
    await this.whenIdle();
    await this.scope.dispose();
  }

  /** Whether the current activity is cut short, and won't look into the inbox again. */
  private isEnding(): boolean {
    const { phase } = this;
    if (phase.kind === "idle") return false;
    return phase.abort.signal.aborted || (phase.kind === "running" && phase.failed);
  }

  private wakeDriver(wakeAfterAbort: boolean): void {
    if (this.lifetime.signal.aborted) return;
    const { phase } = this;
    if (phase.kind !== "idle") {
      // A driver that runs undisturbed looks into the inbox by itself.
      if (phase.kind === "maintenance" || wakeAfterAbort) phase.wakeRequested = true;
      return;
    }
    const running: Running = {
      kind: "running",
      abort: new AbortController(),
      turn: phase.lastTurn,
      steered: false,
      failed: false,
      wakeRequested: false,
    };
    this.phase = running;
    const { agents } = this.surroundings.ctx;
    this.activity = Promise.try(() => agents.withInitiator(this, () => this.kick(running))).catch((error: unknown) => {
      // The harness is shutting down. The message waits in the log.
      this.surroundings.ctx.logger.warn(error);
      this.rest(running, running.turn);
    });
    this.dispatch.emit("agent/status", { status: "running" });
  }

  /** Runs turns as long as there is something to answer. */
  private async kick(phase: Running): Promise<void> {
    // Whoever woke the agent may still have to say something that belongs to the same turn.
    await Promise.resolve();
    try {
      do {
        phase.turn += 1;
        await runTurn(this.turnOf(phase));
      } while (this.hasNextTurn(phase));
    } catch (error) {
      // The log takes no more events. Whatever the reason, the agent stays usable.
      this.surroundings.ctx.logger.error(error);
    }
    // Nothing may come between the look into the inbox and this: a message that did would wait for ever.
    this.rest(phase, phase.turn);
  }

  private hasNextTurn({ steered }: Running): boolean {
    // Messages queued behind a cancelled or failed turn don't start a turn. They wait for the next wake.
    if (this.isEnding()) return false;
    return this.inbox.nextTurn.length > 0 || (steered && this.inbox.nextStep.length > 0);
  }

  private turnOf(phase: Running): Turn {
    const { ctx, maxParallelToolCalls } = this.surroundings;
    return {
      number: phase.turn,
      agent: this,
      dispatch: this.dispatch,
      ctx,
      maxParallelToolCalls,
      signal: phase.abort.signal,
      claim: (isFirstStep) => {
        phase.steered = false;
        return this.inbox.claim(isFirstStep);
      },
      isSteered: () => phase.steered && this.inbox.nextStep.length > 0,
      fail: (error) => {
        phase.failed = true;
        this.dispatch.emit("agent/error", { error });
      },
    };
  }

  private rest(phase: Running | Maintenance, lastTurn: number): void {
    this.phase = { kind: "idle", lastTurn };
    this.activity = undefined;
    if (phase.kind === "running") this.dispatch.emit("agent/status", { status: "idle" });
    const isDisposed = abortedCancelCause(phase.abort.signal)?.kind === "disposed";
    if (phase.wakeRequested && !isDisposed && this.inbox.hasPending) this.wakeDriver(false);
  }
}
