/*
 * Works out on whose behalf an agent calls a goal tool, and refuses calls without the needed
 * authority. goalToolExecution has to come first: it checks that the caller is in the middle of
 * its own turn and gathers the sources of that turn's user messages. requireDirectHuman and
 * completionAuthority then judge these sources, and the second also accepts the goal's current
 * round.
 */
import { type Agent, delegationDepthOf, turnBoundaryOf } from "@quorvane-ai/kiv-agent";
import { HarnessError } from "@quorvane-ai/kiv-error";
import type { GoalView } from "@quorvane-ai/kiv-goal";
import type { MessageSource } from "@quorvane-ai/kiv-llm";
import type { ToolExecution } from "@quorvane-ai/kiv-tools";
import type { Context } from "@quorvane-ai/trellon";

/** An agent that calls a goal tool from inside its own turn. */
export interface GoalCaller {
  readonly agent: Agent;
  /** Where the messages of the open turn came from. */
  readonly sources: readonly MessageSource[];
}

type CompletionAuthority = { readonly kind: "direct-human" } | { readonly kind: "goal-round"; readonly goal: GoalView };

export function goalToolExecution({ agents }: Context, { agent }: ToolExecution): GoalCaller {
  if (!agent) throw new HarnessError("goal tools require a calling agent", "GOAL_TOOL_AGENT_REQUIRED");
  // Comparing the object, not just the id, refuses a stale agent whose id now belongs to another
  // instance. The other two conditions refuse a call made while the agent is not running or while
  // another agent is the initiator.
  if (agents.get(agent.id) !== agent || agent.status !== "running" || agents.currentInitiator() !== agent) {
    const message = "goal tools require the exact live calling agent inside its active driver";
    throw new HarnessError(message, "GOAL_TOOL_DRIVER_REQUIRED");
  }
  const start = turnBoundaryOf(agent.session).openTurnStartSeq;
  if (start === null) throw new HarnessError("goal tools require an open model turn", "GOAL_TOOL_DRIVER_REQUIRED");
  const events = agent.session.snapshotEvents(start);
  return { agent, sources: events.flatMap((event) => (event.type === "user/message" ? [event.data.source] : [])) };
}

/** Otherwise a round could give itself more rounds, and a reminder or a parent agent could set an agent going. */
export function requireDirectHuman(caller: GoalCaller, action: string): void {
  if (hasDirectHumanInput(caller)) return;
  throw new HarnessError(`${action} requires a direct human turn`, "GOAL_TOOL_AUTHORITY_REQUIRED");
}

/**
 * A human message wins when the turn also holds a goal round. The kind matters to the caller,
 * since only "goal-round" is bound to a minimum number of rounds.
 */
export function completionAuthority(caller: GoalCaller, goal: GoalView | undefined): CompletionAuthority {
  if (hasDirectHumanInput(caller)) return { kind: "direct-human" };
  if (goal && caller.sources.some((source) => isCurrentRound(source, goal))) return { kind: "goal-round", goal };
  const message = "complete and blocked require a direct human turn or the current goal round";
  throw new HarnessError(message, "GOAL_TOOL_AUTHORITY_REQUIRED");
}

/**
 * One human message anywhere in the turn is enough. The depth has to be 0 because a subagent's
 * prompt can carry the kind "user" as well.
 */
function hasDirectHumanInput({ agent, sources }: GoalCaller): boolean {
  return delegationDepthOf(agent) === 0 && sources.some(({ kind }) => kind === "user");
}

/**
 * A message for round 2 loses its authority once roundsStarted is 3 or the revision has moved on.
 */
function isCurrentRound({ kind, goalId, revision, round }: MessageSource, goal: GoalView): boolean {
  return kind === "goal" && goalId === goal.id && revision === goal.revision && round === goal.roundsStarted;
}
