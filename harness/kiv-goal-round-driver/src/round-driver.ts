/*
 * Queues a goal's rounds one at a time as messages to the agent and follows each through its turn.
 * Events only record what happened and ask for a drive; a single loop then takes the next step
 * once the agent is idle. A round goes from `queueRound` to `admit`, which checks it again, and
 * counts as admitted once its message is in the session log. `attempt` is the state they share:
 * while it is set, no other round is queued. Rounds that are cut short pause the goal, and
 * failures disarm it.
 */
import type { Agent, PreStep, PreStepDecision } from "@quorvane-ai/kiv-agent";
import type { GoalRoundSource, GoalService, GoalView } from "@quorvane-ai/kiv-goal";
import { createUserMessage, errorChain, type UserMessage } from "@quorvane-ai/kiv-llm";
import type { SessionEvent, TurnEndReason } from "@quorvane-ai/kiv-session";
import type { Context } from "@quorvane-ai/trellon";

/** The round in flight. */
interface Attempt {
  readonly messageId: UserMessage["id"];
  /**
   * Goal, revision and round number as they were when the round was queued, for comparing with the
   * goal as it is later.
   */
  readonly source: GoalRoundSource;
  /** In the inbox; taken by a turn; in the log. */
  phase: "queued" | "claimed" | "admitted";
  /** Other input came while it was queued, and goes first. */
  stale: boolean;
  /** Its turn was aborted. */
  cancelled: boolean;
}

/** Starts the rounds of one agent's goal, and stops the goal when a round doesn't run through. */
export class RoundDriver {
  /** The drive loop, while there is one. It never fails. */
  run: Promise<void> | undefined;
  private readonly ctx: Context;
  private readonly goals: GoalService;
  private readonly agent: Agent;
  private attempt: Attempt | undefined;
  /**
   * Ends the hold that `admit` has taken on the goal. It stays set after use, so it can be called
   * again at the end of the turn.
   */
  private releaseGoal: (() => void) | undefined;
  /**
   * Input other than a round waits for the next turn. Only `onIdle` clears this, and until then no
   * round is queued.
   */
  private competingQueued = false;
  /**
   * The session has to be flushed before another round is queued.
   */
  private needsCheckpoint = false;
  /**
   * Asks the loop for another pass, also when it is set during one.
   */
  private requested = false;
  private stopping = false;

  constructor(ctx: Context, agent: Agent) {
    this.ctx = ctx;
    this.goals = ctx.goals;
    this.agent = agent;
  }

  onGoalChanged(): void {
    this.needsCheckpoint = true;
    this.requestDrive();
  }

  onIdle(): void {
    this.competingQueued = false;
    try {
      // Has to come before the drive, which does nothing while an unfinished attempt is still
      // there.
      this.settleUnfinished();
    } catch (error) {
      this.fail("could not settle cancelled goal round", error);
    }
    this.requestDrive();
  }

  onInserted({ id }: UserMessage): void {
    const { attempt } = this;
    // The driver's own round is inserted in the same way and doesn't compete with itself. Nor does
    // input for the next step, which isn't in `nextTurn`.
    if (id === attempt?.messageId || !this.agent.inbox.nextTurn.some((waiting) => waiting.id === id)) return;
    this.competingQueued = true;
    if (attempt?.phase === "queued") attempt.stale = true;
  }

  onSessionEvent(event: SessionEvent): void {
    const { attempt } = this;
    if (event.type === "user/message" && event.data.id === attempt?.messageId) {
      attempt.phase = "admitted";
      this.releaseGoal?.();
    }
    if (event.type === "turn/end") this.onTurnEnd(event.data.reason);
  }

  /** Lets a step begin with a round only while that is the goal's next one. */
  async admit(round: UserMessage, step: PreStep, next: () => Promise<PreStepDecision>): Promise<PreStepDecision> {
    // A round that isn't the one in flight finds no attempt here. It is rejected, and the attempt
    // in flight stays as it is.
    const attempt = this.attempt?.messageId === round.id ? this.attempt : undefined;
    if (attempt) attempt.phase = "claimed";
    if (attempt && this.validReservation(attempt)) {
      const decision = await next();
      // The attempt stays claimed here, so `settleUnfinished` pauses the goal when the agent
      // becomes idle.
      if (step.signal.aborted || decision.kind === "reject") return decision;
      // The goal may have changed, or the driver been stopped, while the other listeners ran.
      if (this.validReservation(attempt)) {
        this.releaseGoal = this.goals.holdForRound(this.agent);
        return decision;
      }
    }
    if (attempt) this.attempt = undefined;
    this.restoreOtherClaimed(step.messages);
    return { kind: "reject" };
  }

  async stop(): Promise<void> {
    // Set first, so that nothing from here on can start another loop.
    this.stopping = true;
    this.releaseGoal?.();
    this.goals.disarm(this.agent);
    await this.run;
  }

  private onTurnEnd(reason: TurnEndReason): void {
    const { attempt } = this;
    this.releaseGoal?.();
    // An abort during the round's own turn only marks the attempt, and the goal is paused once the
    // agent is idle. While the round is still queued, the aborted turn was another one, and the
    // goal is disarmed.
    if (reason.kind === "aborted" && reason.reason.kind !== "disposed" && attempt && attempt.phase !== "queued") {
      attempt.cancelled = true;
    } else if (reason.kind === "aborted" || reason.kind === "max-tokens" || reason.kind === "error") {
      // The next round would most likely end in the same way, and so would all the others.
      this.goals.disarm(this.agent);
    }
  }

  private settleUnfinished(): void {
    const { attempt, agent } = this;
    // A round that was admitted and not cancelled has run through; `drive` clears it away.
    if (!attempt || (attempt.phase === "admitted" && !attempt.cancelled)) return;
    this.attempt = undefined;
    if (attempt.phase === "queued") agent.inbox.remove(attempt.messageId);
    // A goal that has been changed since the round was queued isn't paused on its account.
    const goal = this.armedGoalOf(attempt);
    if (goal) this.goals.pause(agent, goal);
  }

  private requestDrive(): void {
    if (this.stopping) return;
    this.requested = true;
    if (this.run) return;
    try {
      this.run = this.ctx.agents
        .withoutInitiator(() => this.driveWhileRequested())
        .catch((error: unknown) => this.fail("driver task rejected", error))
        .finally(() => {
          this.run = undefined;
          // A request that came after the loop's last look at the flag would otherwise be lost, as
          // `run` was still set then.
          if (this.requested) this.requestDrive();
        });
    } catch (error) {
      this.fail("could not start driver", error);
    }
  }

  private async driveWhileRequested(): Promise<void> {
    // Requests come from listeners, whose event the others must have seen before a round begins.
    await Promise.resolve();
    while (this.requested && !this.stopping) {
      // Cleared before the pass, so that a request made during it leads to another one.
      this.requested = false;
      await this.drive().catch((error: unknown) => this.fail("driver failed", error));
    }
  }

  /**
   * Takes one step a pass. After a finished round, the first pass clears the attempt and flushes
   * the session, and the second queues the next round if the goal still allows it.
   */
  private async drive(): Promise<void> {
    const { agent } = this;
    if (agent.status !== "idle" || this.competingQueued) return;
    if (this.attempt?.phase === "admitted") {
      this.attempt = undefined;
      this.needsCheckpoint = true;
    }
    const goal = this.armedGoal();
    if (this.attempt || !goal) return;
    if (goal.roundsStarted >= goal.maxGoalRounds) {
      const message = `The goal has used its ${goal.maxGoalRounds} rounds.`;
      this.goals.block(agent, goal, { code: "round-limit", message });
    } else if (this.needsCheckpoint) {
      // Cleared before the flush, so that a change of the goal during it asks for another.
      this.needsCheckpoint = false;
      await this.ctx.sessions.flush(agent.session);
      // Anything may have changed meanwhile.
      this.requested = true;
    } else {
      this.queueRound(goal);
    }
  }

  private queueRound(goal: GoalView): void {
    const round = goal.roundsStarted + 1;
    const source: GoalRoundSource = { kind: "goal", goalId: goal.id, revision: goal.revision, round };
    const message = createUserMessage({
      content: [{ type: "text", text: renderGoalRoundPrompt(goal, round) }],
      source,
    });
    // Set before the message is sent, so that `onInserted` recognises it even if the event comes
    // during the call.
    this.attempt = { messageId: message.id, source, phase: "queued", stale: false, cancelled: false };
    try {
      this.agent.followup(message);
    } catch (error) {
      // An attempt left behind would keep `drive` from queuing anything.
      this.attempt = undefined;
      throw error;
    }
  }

  private validReservation(attempt: Attempt): boolean {
    if (this.stopping || attempt.stale) return false;
    // Round 3 is valid only while exactly 2 rounds have started.
    return this.armedGoalOf(attempt)?.roundsStarted === attempt.source.round - 1;
  }

  /** Puts back what a step had taken beside a round that doesn't take place. */
  private restoreOtherClaimed(claimed: readonly UserMessage[]): void {
    const { inbox } = this.agent;
    const waiting = new Set([...inbox.nextStep, ...inbox.nextTurn].map(({ id }) => id));
    // Each message goes to the front, so the last has to go first: of A and B, B is put back and
    // then A before it. Those already waiting are left out, so none is there twice.
    for (const message of claimed.toReversed()) {
      if (message.source.kind !== "goal" && !waiting.has(message.id)) inbox.prepend("next-step", message);
    }
  }

  private armedGoal(): GoalView | undefined {
    const goal = this.goals.get(this.agent);
    return goal?.phase === "active" && goal.activation === "armed" ? goal : undefined;
  }

  private armedGoalOf({ source }: Attempt): GoalView | undefined {
    const goal = this.armedGoal();
    return goal?.id === source.goalId && goal.revision === source.revision ? goal : undefined;
  }

  private fail(what: string, error: unknown): void {
    // The text is an argument of `%s`, so a percent sign in an error isn't read as a format.
    this.ctx.logger.warn("%s", `goal-round-driver: ${what} for agent "${this.agent.id}": ${errorChain(error)}`);
    this.goals.disarm(this.agent);
  }
}

function renderGoalRoundPrompt({ objective, maxGoalRounds }: GoalView, round: number): string {
  // As JSON, an objective with line breaks or quotes stays one quoted line.
  return `<goal_round>
Objective: ${JSON.stringify(objective)}
Round: ${round}/${maxGoalRounds}

Continue working toward the objective in this same session. Treat the current workspace, tool results, and durable session state as authoritative; inspect them instead of assuming earlier narration is still current. Make concrete progress and verify the result. Before claiming completion, gather evidence that the whole objective is achieved, read the current goal, and mark it complete. If work remains, leave the goal active for the next round. Follow the configured goal-tool policy before reporting a blocker.
</goal_round>`;
}
