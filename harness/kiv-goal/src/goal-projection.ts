/*
 * Folds the events of a session into the state of its goal. A user message whose source is a goal
 * counts a round, a "goal/change" creates, moves or clears the goal, and other events leave the
 * state alone. A change carries the whole goal as it is afterwards, so the fold checks that it
 * follows from the goal before instead of computing it. What doesn't fit is thrown by the checks
 * and caught in apply, which records it as the failure. States are never modified in place.
 */
import { errorChain } from "@quorvane-ai/kiv-llm";
import type { SessionEvent } from "@quorvane-ai/kiv-session";
import type { ProjectionDefinition } from "@quorvane-ai/kiv-session-projection";
import { check, decodeCurrentGoal, decodeGoalChange, decodeRoundSource } from "./decode.ts";
import {
  type ClearChange,
  type CurrentGoal,
  type GoalRef,
  type GoalRoundSource,
  type SnapshotChange,
  TRANSITIONS,
} from "./goal.ts";

/**
 * current is null before the first goal and after a clear. seenGoalIds outlives both a clear and a
 * replacement, so that no later goal can take an old id.
 */
export interface GoalState {
  readonly current: CurrentGoal | null;
  readonly seenGoalIds: readonly string[];
  /** Why the log doesn't fold. Once it is set, nothing changes any more. */
  readonly failure: string | null;
}

export const goalProjection: ProjectionDefinition<GoalState> = {
  key: "goal",
  stateVersion: 1,
  stateSchema: { parse: parseState },
  init: () => ({ current: null, seenGoalIds: [], failure: null }),
  apply(state, event) {
    if (state.failure !== null) return state;
    try {
      return fold(state, event);
    } catch (error) {
      // The goal from before the bad event stays in the state, so a reader has to look at failure
      // before it uses current.
      return { ...state, failure: `goal replay failed at session event ${event.seq}: ${errorChain(error)}` };
    }
  },
};

function fold(state: GoalState, event: SessionEvent): GoalState {
  if (event.type === "user/message" && event.data.source.kind === "goal") {
    return foldRound(state, decodeRoundSource(event.data.source), event.seq);
  }
  if (event.type !== "goal/change") return state;
  const change = decodeGoalChange(event.data, event.seq);
  if (change.operation === "clear") return foldClear(state, change);
  const { operation, goal, roundsStarted, createdAt, updatedAt } = change;
  // Put together from these four fields alone, because parseState accepts exactly them when a
  // stored state is read back.
  const current = { goal, roundsStarted, createdAt, updatedAt };
  if (operation === "create") {
    check(isFresh(state, current), "goal create requires a fresh active revision-one goal with zero rounds");
    return { ...state, current, seenGoalIds: [...state.seenGoalIds, goal.id] };
  }
  check(state.current, `goal ${operation} requires a current goal`);
  check(follows(state.current, operation, current), `goal ${operation} is no valid transition of the current goal`);
  return { ...state, current };
}

function isFresh({ current, seenGoalIds }: GoalState, { goal, roundsStarted }: CurrentGoal): boolean {
  // A complete goal gives way to a new one without a clear; a paused or blocked one doesn't.
  const hasRoom = current === null || current.goal.phase === "complete";
  const isNew = goal.revision === 1 && goal.phase === "active" && roundsStarted === 0;
  return hasRoom && isNew && !seenGoalIds.includes(goal.id);
}

/**
 * Only round messages raise roundsStarted, so a change has to repeat it. After revision 3 with 2
 * rounds, the next change must have revision 4 and 2 rounds. Equal update times are accepted,
 * earlier ones aren't.
 */
function follows(
  before: CurrentGoal,
  operation: Exclude<SnapshotChange["operation"], "create">,
  after: CurrentGoal,
): boolean {
  return (
    isNextRef(before.goal, after.goal) &&
    after.goal.phase === (operation === "edit" ? before.goal.phase : TRANSITIONS[operation].to) &&
    after.roundsStarted === before.roundsStarted &&
    after.createdAt === before.createdAt &&
    after.updatedAt >= before.updatedAt
  );
}

function foldClear(state: GoalState, { cleared, clearedAt }: ClearChange): GoalState {
  const { current } = state;
  check(current, "goal clear requires a current goal");
  check(isNextRef(current.goal, cleared), "goal clear tombstone must be the next revision of the current goal");
  check(clearedAt >= current.updatedAt, "goal clear timestamp cannot precede the current goal update");
  return { ...state, current: null };
}

/**
 * With 2 of 3 rounds started, only round 3 is accepted; round 4 would then exceed the limit. The
 * revision stays the same, so a ref that a caller holds survives the start of a round.
 */
function foldRound(state: GoalState, { goalId, revision, round }: GoalRoundSource, seq: number): GoalState {
  const { current } = state;
  check(
    current?.goal.phase === "active" &&
      current.goal.id === goalId &&
      current.goal.revision === revision &&
      round === current.roundsStarted + 1 &&
      round <= current.goal.maxGoalRounds,
    `goal round at session event ${seq} is not the next admitted round of the active goal`,
  );
  return { ...state, current: { ...current, roundsStarted: round } };
}

/**
 * Tombstones follow this rule too: clearing revision 4 is recorded as revision 5.
 */
function isNextRef(before: GoalRef, after: GoalRef): boolean {
  return after.id === before.id && after.revision === before.revision + 1;
}

/**
 * A stored goal passes the same decoder as one from an event. Anything malformed throws here
 * instead of becoming a failure in the state.
 */
function parseState(value: unknown): GoalState {
  const { current, seenGoalIds, failure } = value as Record<keyof GoalState, unknown>;
  const hasIds = Array.isArray(seenGoalIds) && seenGoalIds.every((id) => typeof id === "string");
  check(hasIds && (failure === null || typeof failure === "string"), "stored goal state is malformed");
  return { current: current === null ? null : decodeCurrentGoal(current), seenGoalIds, failure };
}
