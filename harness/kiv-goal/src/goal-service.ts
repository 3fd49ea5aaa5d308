/*
 * Carries out the operations on a session's goal and remembers, in memory only, whether the goal
 * is armed. An operation compares the caller's ref with the folded state, builds the next
 * revision, appends it as a "goal/change" and announces it to the agent. The goal is always read
 * from the projection, so the log stays its one source. During the append the session's event
 * listener runs and switches the activation, for which commit leaves it a note in pending. Whoever
 * starts a round brackets its last steps with holdForRound.
 */
import { type Agent, agentEvents, emitContained } from "@quorvane-ai/kiv-agent";
import type { Session, SessionId } from "@quorvane-ai/kiv-session";
import type { ProjectionHandle } from "@quorvane-ai/kiv-session-projection";
import { randomUUID } from "@quorvane-ai/kiv-util-crypto";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import { type Context, Service } from "@quorvane-ai/trellon";
import { isPositive } from "./decode.ts";
import { goalProjection, type GoalState } from "./goal-projection.ts";
import {
  BLOCK_CODE,
  type BlockedReason,
  CHANGE_HEAD,
  type CurrentGoal,
  type GoalActivation,
  type GoalChange,
  GoalError,
  type GoalPhase,
  type GoalRef,
  type GoalSnapshot,
  type GoalView,
  type SnapshotChange,
  type Transition,
  TRANSITIONS,
} from "./goal.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    goals: GoalService;
  }
  interface Events {
    "goal/activation-changed"(event: {
      readonly sessionId: SessionId;
      /**
       * Absent when the session has no goal, as after a clear.
       */
      readonly goal?: GoalRef & { readonly activation: GoalActivation };
    }): unknown;
  }
}

declare module "@quorvane-ai/kiv-agent" {
  interface AgentEvents {
    /** A mutation is in the log. After a clear there is no `goal`. */
    "goal/changed"(event: {
      readonly agent: Agent;
      readonly change: { readonly operation: GoalChange["operation"]; readonly ref: GoalRef; readonly goal?: GoalView };
    }): unknown;
  }
}

/**
 * A term that is missing or undefined means the default when a goal is created, and the present
 * value when it is edited.
 */
interface GoalTerms {
  readonly objective?: string | undefined;
  readonly maxGoalRounds?: number | undefined;
}

/**
 * The standing objective of each session. It lives in the session's log, one event for each mutation. Mutations are
 * synchronous, and name the revision that the caller believes current.
 */
export class GoalService extends Service {
  static readonly inject = ["agents", "sessionProjections"];
  static readonly Config = Schema.object({
    defaultMaxGoalRounds: Schema.natural().min(1).default(20).description("The rounds of a goal that names none."),
  }).default({});

  private readonly defaultMaxGoalRounds: number;
  /**
   * A session that isn't in here is disarmed, which is therefore how each one begins in a new
   * process. Being weak, the set doesn't keep sessions alive.
   */
  private readonly armed = new WeakSet<Session>();
  /**
   * Holds don't nest: the first release frees the session, even if two were taken.
   */
  private readonly held = new WeakSet<Session>();
  /** The event that is being appended, by which the listener tells the service's own changes from all others. */
  private readonly pending = new WeakMap<Session, { readonly seq: number; readonly activation: GoalActivation }>();
  /** Where the service itself stands, whoever calls it. */
  private readonly home: Context;
  /** There from the activation on. */
  declare private states: ProjectionHandle<GoalState>;

  constructor(ctx: Context, { defaultMaxGoalRounds }: Resolved<typeof GoalService.Config>) {
    super(ctx, "goals");
    this.home = ctx;
    this.defaultMaxGoalRounds = defaultMaxGoalRounds;
  }

  override async [Service.init](): Promise<void> {
    // The handle has to be there before the listeners, since both reach setActivation, which reads
    // it.
    this.states = await this.home.sessionProjections.register(goalProjection);
    this.home.on("agent/created", ({ agent }) => this.disarm(agent));
    this.home.on("session/event", (session, { type, seq }) => {
      if (type !== "goal/change") return;
      const pending = this.pending.get(session);
      // The seq has to match as well: a foreign "goal/change" that arrives while an append of the
      // service is under way has another number, and disarms.
      this.setActivation(session, pending?.seq === seq ? pending.activation : "disarmed");
    });
  }

  /** Fails for a session whose goal events don't fold. */
  get({ session }: Agent): GoalView | undefined {
    const current = this.currentOf(session);
    return current ? this.viewOf(session, current) : undefined;
  }

  /** Replaces a goal only when that is complete. */
  create(agent: Agent, terms: GoalTerms & { readonly objective: string }): GoalView {
    const objective = resolveObjective(terms.objective);
    const maxGoalRounds = resolveRounds(terms.maxGoalRounds ?? this.defaultMaxGoalRounds);
    // Refusing here what isFresh would refuse keeps an event out of the log that would fail the
    // fold for good. The terms are checked first, so a blank objective is reported even if a goal
    // exists.
    const existing = this.prepareMutation(agent)?.goal;
    if (existing && existing.phase !== "complete") {
      throw new GoalError(`goal "${existing.id}" already exists with phase "${existing.phase}"`, "GOAL_ALREADY_EXISTS");
    }
    const goal: GoalSnapshot = { id: `goal-${randomUUID()}`, revision: 1, objective, phase: "active", maxGoalRounds };
    // Read once, so that both times of the new goal are equal.
    const now = Date.now();
    return this.commitSnapshot(agent, "create", { goal, roundsStarted: 0, createdAt: now, updatedAt: now }, "armed");
  }

  edit(agent: Agent, ref: GoalRef, { objective, maxGoalRounds }: GoalTerms): GoalView {
    const current = this.expectCurrent(agent, ref);
    if (objective === undefined && maxGoalRounds === undefined) {
      throw new GoalError("goal edit requires objective and/or maxGoalRounds", "GOAL_INVALID_EDIT");
    }
    // Spreading the goal keeps its phase and, if it is blocked, its reason. Terms that weren't
    // given are taken from the goal and pass the same checks again.
    const edited = revised(current, {
      ...current.goal,
      objective: resolveObjective(objective ?? current.goal.objective),
      maxGoalRounds: resolveRounds(maxGoalRounds ?? current.goal.maxGoalRounds),
    });
    // The present activation has to be handed on, because the listener sets whatever it is given:
    // an armed goal goes on under the new terms, a disarmed one stays disarmed.
    return this.commitSnapshot(agent, "edit", edited, this.activationOf(agent.session));
  }

  pause(agent: Agent, ref: GoalRef): GoalView {
    // The ref and the phase are checked while the arguments are evaluated, before anything is
    // appended.
    return this.commitSnapshot(agent, "pause", moved(this.expectCurrent(agent, ref), "pause"), "disarmed");
  }

  /** Also arms an active goal again, after its session was resumed or forked. */
  resume(agent: Agent, ref: GoalRef): GoalView {
    const current = this.expectCurrent(agent, ref);
    // Comes before the other checks so that a complete goal is refused for its phase. An active
    // goal passes, since resume lists "active" among its starting phases, and it gets a new
    // revision although its phase stays.
    const resumed = moved(current, "resume");
    const { id, phase, maxGoalRounds } = current.goal;
    if (phase === "active" && this.armed.has(agent.session)) {
      throw new GoalError(`goal "${id}" is already active and armed`, "GOAL_INVALID_TRANSITION");
    }
    // A goal that has used 3 of 3 rounds needs an edit to at least 4 first; otherwise it would be
    // armed with no round left to start.
    if (current.roundsStarted >= maxGoalRounds) {
      const message = `goal "${id}" exhausted ${maxGoalRounds} goal rounds; increase maxGoalRounds before resuming`;
      throw new GoalError(message, "GOAL_INVALID_TRANSITION");
    }
    return this.commitSnapshot(agent, "resume", resumed, "armed");
  }

  complete(agent: Agent, ref: GoalRef): GoalView {
    return this.commitSnapshot(agent, "complete", moved(this.expectCurrent(agent, ref), "complete"), "disarmed");
  }

  block(agent: Agent, ref: GoalRef, reason: BlockedReason): GoalView {
    const blocked = moved(this.expectCurrent(agent, ref), "block");
    // The reason is checked before the append, because the decoder would refuse a malformed one
    // once it is in the log.
    const goal = { ...blocked.goal, blockedReason: resolveBlockedReason(reason) };
    return this.commitSnapshot(agent, "block", { ...blocked, goal }, "disarmed");
  }

  /** Answers the tombstone. */
  clear(agent: Agent, ref: GoalRef): GoalRef {
    const current = this.expectCurrent(agent, ref);
    // expectCurrent has shown that ref is the current revision, so one more is what the fold
    // expects of the tombstone.
    const cleared = { id: ref.id, revision: ref.revision + 1 };
    this.commit(agent, { ...CHANGE_HEAD, operation: "clear", cleared, clearedAt: mutationTime(current) }, "disarmed");
    return cleared;
  }

  /** No further round starts until the goal is resumed. The log stays as it is. */
  disarm({ session }: Agent): void {
    this.setActivation(session, "disarmed");
  }

  /**
   * Refuses mutations until the answer is called. For the moment between a round's last check and its message in the
   * log: a round of an older revision would fail the fold for good.
   */
  holdForRound({ session }: Agent): () => void {
    // The caller must release on every path, also after an error, or each later mutation of this
    // session is refused. Reading and disarming still work during a hold.
    this.held.add(session);
    return () => void this.held.delete(session);
  }

  private commitSnapshot(
    agent: Agent,
    operation: SnapshotChange["operation"],
    next: CurrentGoal,
    activation: GoalActivation,
  ): GoalView {
    this.commit(agent, { ...CHANGE_HEAD, operation, ...next }, activation);
    // Built from next and not from the state, so the caller gets the revision it made even if a
    // listener of "goal/changed" has already made another.
    return this.viewOf(agent.session, next);
  }

  private commit(agent: Agent, change: GoalChange, activation: GoalActivation): void {
    const { session } = agent;
    // Must precede the append, since the listener looks for the note while append runs.
    // session.seq is the number that the new event will get.
    this.pending.set(session, { seq: session.seq, activation });
    try {
      session.append("goal/change", change);
    } finally {
      // Also after a failed append: a note left behind would match the next event with that
      // number, and somebody else's change could arm the goal.
      this.pending.delete(session);
    }
    const { id, revision } = change.operation === "clear" ? change.cleared : change.goal;
    // Read back from the fold, so this throws if the appended event didn't fold. After a clear it
    // is undefined, and the spread below leaves the key out.
    const goal = this.get(agent);
    const announced = { operation: change.operation, ref: { id, revision }, ...(goal && { goal }) };
    agentEvents(this.home, agent).emit("goal/changed", { change: announced });
  }

  /**
   * Guards against acting on an outdated view. If a caller holds revision 1 and a block has made
   * it 2, its resume is refused and it has to read the goal again.
   */
  private expectCurrent(agent: Agent, ref: GoalRef): CurrentGoal {
    const current = this.prepareMutation(agent);
    if (!current) throw new GoalError("no current goal", "GOAL_NOT_FOUND");
    const { id, revision } = current.goal;
    if (ref.id === id && ref.revision === revision) return current;
    const message = `stale goal ref "${ref.id}" revision ${ref.revision}; current is "${id}" revision ${revision}`;
    throw new GoalError(message, "GOAL_STALE_REVISION");
  }

  private prepareMutation(agent: Agent): CurrentGoal | null {
    // Compares the object and not just the id, so an agent that was replaced by another with the
    // same id can't change the goal.
    if (this.home.agents.get(agent.id) !== agent) {
      throw new GoalError(`agent "${agent.id}" is not live`, "GOAL_AGENT_NOT_LIVE");
    }
    if (this.held.has(agent.session)) throw new GoalError("a goal round is starting; try again", "GOAL_ROUND_STARTING");
    return this.currentOf(agent.session);
  }

  private currentOf(session: Session): CurrentGoal | null {
    const { current, failure } = this.states.stateOf(session);
    if (failure !== null) throw new GoalError(failure, "GOAL_REPLAY_FAILED");
    return current;
  }

  /**
   * Flattens the goal and its history into one object and adds the activation as it is at this
   * moment.
   */
  private viewOf(session: Session, { goal, ...history }: CurrentGoal): GoalView {
    return { ...goal, ...history, activation: this.activationOf(session) };
  }

  private activationOf(session: Session): GoalActivation {
    return this.armed.has(session) ? "armed" : "disarmed";
  }

  private setActivation(session: Session, activation: GoalActivation): void {
    // Listeners hear of real changes only: disarming a disarmed session emits nothing.
    if (activation === this.activationOf(session)) return;
    if (activation === "armed") this.armed.add(session);
    else this.armed.delete(session);
    const { current, failure } = this.states.stateOf(session);
    // The session is disarmed or armed by now, but nothing is announced, because current is still
    // the goal from before the failure.
    if (failure !== null) return;
    const goal = current && { goal: { id: current.goal.id, revision: current.goal.revision, activation } };
    const event = { sessionId: session.id, ...goal };
    emitContained(this.home, ["goal/activation-changed", event], "goal/activation-changed");
  }
}

/** The goal after a transition. Throws unless its phase allows that. */
function moved(current: CurrentGoal, operation: Transition): CurrentGoal {
  // The reason is taken out as a key and not set to undefined, because the decoder counts keys.
  // block adds a new one afterwards.
  const { blockedReason: _, ...goal } = current.goal;
  const from: readonly GoalPhase[] = TRANSITIONS[operation].from;
  if (from.includes(goal.phase)) return revised(current, { ...goal, phase: TRANSITIONS[operation].to });
  const message = `cannot ${operation} goal "${goal.id}" from phase "${goal.phase}"; expected ${from.join(" or ")}`;
  throw new GoalError(message, "GOAL_INVALID_TRANSITION");
}

/**
 * Leaves roundsStarted and createdAt alone, as the fold demands. A goal that stopped at 20 of 20
 * and gets a limit of 25 therefore goes on with round 21.
 */
function revised(current: CurrentGoal, goal: GoalSnapshot): CurrentGoal {
  return { ...current, goal: { ...goal, revision: goal.revision + 1 }, updatedAt: mutationTime(current) };
}

/** A clock that was set back must not make a change that the fold refuses. */
function mutationTime({ updatedAt }: CurrentGoal): number {
  return Math.max(Date.now(), updatedAt);
}

function resolveObjective(objective: string): string {
  if (objective.trim() !== "") return objective.trim();
  throw new GoalError("goal objective must be a non-empty string", "GOAL_INVALID_OBJECTIVE");
}

/**
 * Uses the decoder's own test, so a limit that is accepted here is also accepted when the log is
 * folded.
 */
function resolveRounds(rounds: number): number {
  if (isPositive(rounds)) return rounds;
  throw new GoalError("maxGoalRounds must be a positive safe integer", "GOAL_INVALID_MAX_ROUNDS");
}

/**
 * The message is trimmed but the code is taken as it is, so a code with a space around it is
 * refused.
 */
function resolveBlockedReason({ code, message }: BlockedReason): BlockedReason {
  if (BLOCK_CODE.test(code) && message.trim() !== "") return { code, message: message.trim() };
  const problem = "goal block reason requires a lower-kebab-case code and a non-empty message";
  throw new GoalError(problem, "GOAL_INVALID_BLOCK_REASON");
}
