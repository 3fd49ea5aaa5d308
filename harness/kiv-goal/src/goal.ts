import { HarnessError } from "@quorvane-ai/kiv-error";
import type { MessageSource } from "@quorvane-ai/kiv-llm";

export const GOAL_PHASES = ["active", "paused", "blocked", "complete"] as const;
export type GoalPhase = (typeof GOAL_PHASES)[number];

/** Whether this process may start rounds. Never stored: a session that is opened again doesn't work on unasked. */
export type GoalActivation = "armed" | "disarmed";

/** One revision of one goal. */
export interface GoalRef {
  readonly id: string;
  readonly revision: number;
}

export interface BlockedReason {
  /** In lower-kebab-case. */
  readonly code: string;
  readonly message: string;
}

export const BLOCK_CODE = /^[a-z][a-z0-9]*(?:-[a-z0-9]+)*$/;

export interface GoalSnapshot extends GoalRef {
  readonly objective: string;
  readonly phase: GoalPhase;
  readonly maxGoalRounds: number;
  /** There exactly in the phase "blocked". */
  readonly blockedReason?: BlockedReason;
}

/** A goal with its history in short. Times are milliseconds since the epoch. */
export interface CurrentGoal {
  readonly goal: GoalSnapshot;
  readonly roundsStarted: number;
  readonly createdAt: number;
  readonly updatedAt: number;
}

export interface GoalView extends GoalSnapshot, Omit<CurrentGoal, "goal"> {
  readonly activation: GoalActivation;
}

/** The operations that move a goal to a phase, and the phases from which they may. */
export const TRANSITIONS = {
  pause: { from: ["active"], to: "paused" },
  resume: { from: ["active", "paused", "blocked"], to: "active" },
  complete: { from: ["active", "paused", "blocked"], to: "complete" },
  block: { from: ["active"], to: "blocked" },
} as const satisfies Record<string, { from: readonly GoalPhase[]; to: GoalPhase }>;

export type Transition = keyof typeof TRANSITIONS;

export const CHANGE_HEAD = { kind: "goal/change", version: 1 } as const;

export type SnapshotChange = typeof CHANGE_HEAD & CurrentGoal & { readonly operation: "create" | "edit" | Transition };

export type ClearChange = typeof CHANGE_HEAD & {
  readonly operation: "clear";
  /** The tombstone: the goal's id with the revision after its last. */
  readonly cleared: GoalRef;
  readonly clearedAt: number;
};

export type GoalChange = SnapshotChange | ClearChange;

declare module "@quorvane-ai/kiv-session" {
  interface SessionEvents {
    "goal/change": GoalChange;
  }
}

/** The source of the user message that starts a round. */
export interface GoalRoundSource extends MessageSource {
  readonly kind: "goal";
  readonly goalId: string;
  readonly revision: number;
  readonly round: number;
}

export type GoalErrorCode =
  | "GOAL_AGENT_NOT_LIVE"
  | "GOAL_ALREADY_EXISTS"
  | "GOAL_INVALID_BLOCK_REASON"
  | "GOAL_INVALID_EDIT"
  | "GOAL_INVALID_MAX_ROUNDS"
  | "GOAL_INVALID_OBJECTIVE"
  | "GOAL_INVALID_TRANSITION"
  | "GOAL_NOT_FOUND"
  | "GOAL_REPLAY_FAILED"
  | "GOAL_ROUND_STARTING"
  | "GOAL_STALE_REVISION";

/** An operation that was refused. Nothing has been appended. */
export class GoalError extends HarnessError {
  declare readonly code: GoalErrorCode;

  constructor(message: string, code: GoalErrorCode) {
    super(message, code);
  }
}
