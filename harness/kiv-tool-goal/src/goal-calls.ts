/*
 * Carries out the calls of the three goal tools. Each one passes goalToolExecution, and those that
 * change something also need authority from the open turn before the goals service is asked.
 * Whatever the service returns goes through goalValue, so the three tools answer in the same
 * shape.
 */
import { HarnessError } from "@quorvane-ai/kiv-error";
import type { GoalRef, GoalView } from "@quorvane-ai/kiv-goal";
import type { ToolExecution } from "@quorvane-ai/kiv-tools";
import type { JsonValue } from "@quorvane-ai/kiv-util-values";
import type { Context } from "@quorvane-ai/trellon";
import { completionAuthority, goalToolExecution, requireDirectHuman } from "./authority.ts";
import type { CreateArguments, UpdateArguments } from "./plugin.ts";

export function getGoal(ctx: Context, execution: ToolExecution): JsonValue {
  return goalValue(ctx.goals.get(goalToolExecution(ctx, execution).agent));
}

export function createGoal(ctx: Context, args: CreateArguments, execution: ToolExecution): JsonValue {
  const caller = goalToolExecution(ctx, execution);
  requireDirectHuman(caller, "create_goal");
  return goalValue(ctx.goals.create(caller.agent, { objective: args.objective, maxGoalRounds: args.max_goal_rounds }));
}

export function updateGoal(
  ctx: Context,
  args: UpdateArguments,
  execution: ToolExecution,
  blockedAfter: number,
): JsonValue {
  const { goals } = ctx;
  const { action, objective, max_goal_rounds: maxGoalRounds, blocked_reason: message = "" } = args;
  const caller = goalToolExecution(ctx, execution);
  const { agent } = caller;
  // Checked before authority, so a malformed reference gets the same error whoever began the turn.
  const ref = goalRef(args);
  if (action !== "complete" && action !== "blocked") {
    requireDirectHuman(caller, action);
    if (action === "edit") return goalValue(goals.edit(agent, ref, { objective, maxGoalRounds }));
    // Only "pause" and "resume" are left here, and both are also names of methods of the service.
    return goalValue(goals[action](agent, ref));
  }
  const authority = completionAuthority(caller, goals.get(agent));
  if (action === "complete") return goalValue(goals.complete(agent, ref));
  if (message.trim() === "") throw new HarnessError("blocked requires blocked_reason", "GOAL_TOOL_INVALID_UPDATE");
  // With blockedAfter at 3, rounds 1 and 2 are refused and round 3 passes. A direct human turn may
  // block in any round.
  if (authority.kind === "goal-round" && authority.goal.roundsStarted < blockedAfter) {
    const problem = `blocked requires at least ${blockedAfter} goal rounds; this is round ${authority.goal.roundsStarted}`;
    throw new HarnessError(problem, "GOAL_TOOL_BLOCKED_TOO_EARLY");
  }
  return goalValue(goals.block(agent, ref, { code: "model-reported", message }));
}

/**
 * An id with blanks around it is refused, not trimmed, and so are revisions such as 0 or 1.5.
 * Whether the revision is still current is left to the service.
 */
function goalRef({ goal_id: id, revision }: UpdateArguments): GoalRef {
  if (id !== "" && id === id.trim() && Number.isSafeInteger(revision) && revision >= 1) return { id, revision };
  const message = "goal_id must be non-empty and revision must be a positive safe integer";
  throw new HarnessError(message, "GOAL_TOOL_INVALID_UPDATE");
}

function goalValue(view: GoalView | undefined): JsonValue {
  if (!view) return { goal: null };
  const { id, revision, objective, phase, roundsStarted, maxGoalRounds, blockedReason, activation } = view;
  // Without a blocked reason this is undefined, and spreading undefined adds no key, so the result
  // has no blockedReason at all.
  const reason = blockedReason && { blockedReason: { ...blockedReason } };
  return { goal: { id, revision, objective, phase, roundsStarted, maxGoalRounds, ...reason }, activation };
}
