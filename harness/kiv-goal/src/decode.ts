/*
 * Checks goal data that comes out of a session log or a stored projection state, where the static
 * types prove nothing. Each decoder works from the outer record inwards and throws at the first
 * mismatch through check, which also narrows the type for the lines after it. Only the shape is
 * judged here; whether a change fits the goal before it is left to the fold. Records of a goal
 * change must have exactly the expected fields, so a field added to the types has to be added here
 * too, or events that carry it are refused.
 */
import type { MessageSource } from "@quorvane-ai/kiv-llm";
import { isCount, isJsonObject } from "@quorvane-ai/kiv-util-values";
import {
  BLOCK_CODE,
  CHANGE_HEAD,
  type CurrentGoal,
  GOAL_PHASES,
  type GoalChange,
  type GoalRoundSource,
  type GoalSnapshot,
  TRANSITIONS,
} from "./goal.ts";

/**
 * The order shows in the error text, where the names are joined as they stand.
 */
const SNAPSHOT_MEMBERS = ["id", "maxGoalRounds", "objective", "phase", "revision"];
/**
 * A new entry in TRANSITIONS is accepted here without an edit. "clear" is absent because it
 * carries a tombstone instead of a goal and has its own branch.
 */
const SNAPSHOT_OPERATIONS: readonly unknown[] = ["create", "edit", ...Object.keys(TRANSITIONS)];

export function check(condition: unknown, problem: string): asserts condition {
  if (!condition) throw new Error(problem);
}

/** The data of a stored "goal/change". Throws what is wrong with it. */
export function decodeGoalChange(value: unknown, seq: number): GoalChange {
  const subject = `goal change at session event ${seq}`;
  check(isJsonObject(value) && value["kind"] === CHANGE_HEAD.kind, `${subject} has an invalid kind`);
  // The head fields are split off because the remaining members are compared with an exact list of
  // names.
  const { kind: _, version, operation, ...members } = value;
  check(version === CHANGE_HEAD.version, `${subject} has an unknown version`);
  if (operation === "clear") {
    checkClear(members);
  } else {
    check(SNAPSHOT_OPERATIONS.includes(operation), `${subject} has an invalid operation`);
    // Called for its checks alone. The result is dropped, and the value itself is returned below.
    decodeCurrentGoal(members);
  }
  return value as unknown as GoalChange;
}

export function decodeCurrentGoal(value: unknown): CurrentGoal {
  check(
    hasExactly(value, ["createdAt", "goal", "roundsStarted", "updatedAt"]),
    "goal change must have exactly createdAt, goal, roundsStarted and updatedAt fields",
  );
  const { goal, roundsStarted, createdAt, updatedAt } = value;
  check(isCount(roundsStarted), "goal change roundsStarted must be a whole number");
  check(isCount(createdAt) && isCount(updatedAt), "current goal fold lacks timestamps");
  return { goal: decodeSnapshot(goal), roundsStarted, createdAt, updatedAt };
}

/**
 * Other members of the source are ignored, unlike in a goal change. The kind isn't checked, so the
 * caller must have seen that it is "goal".
 */
export function decodeRoundSource({ goalId, revision, round }: MessageSource): GoalRoundSource {
  check(isName(goalId) && isPositive(revision) && isPositive(round), "goal message source is invalid");
  return { kind: "goal", goalId, revision, round };
}

function decodeSnapshot(value: unknown): GoalSnapshot {
  check(isJsonObject(value), "goal change goal must be a record");
  const { id, objective, revision, maxGoalRounds, blockedReason } = value;
  check(isName(id), "goal change goal.id must be a non-empty string");
  check(isNormalized(objective), "goal change goal.objective must be non-empty and normalized");
  // Searching the known phases gives the value its union type without a cast; an unknown phase
  // becomes undefined and fails the check.
  const phase = GOAL_PHASES.find((known) => known === value["phase"]);
  check(phase, "goal change goal.phase is invalid");
  // The reason is required in the phase "blocked" and forbidden in the others: an active goal that
  // still carries one has six fields instead of five and is refused.
  const names = phase === "blocked" ? ["blockedReason", ...SNAPSHOT_MEMBERS] : SNAPSHOT_MEMBERS;
  check(hasExactly(value, names), `goal change goal for phase ${phase} must have exactly ${names.join(",")} fields`);
  check(isPositive(revision), "goal change goal.revision must be a positive whole number");
  check(isPositive(maxGoalRounds), "goal change goal.maxGoalRounds must be a positive whole number");
  const snapshot = { id, revision, objective, phase, maxGoalRounds };
  if (phase !== "blocked") return snapshot;

  const subject = "goal change goal.blockedReason";
  check(hasExactly(blockedReason, ["code", "message"]), `${subject} must have exactly code and message fields`);
  const { code, message } = blockedReason;
  check(typeof code === "string" && BLOCK_CODE.test(code), `${subject}.code must be lower-kebab-case`);
  check(isNormalized(message), `${subject}.message must be non-empty and normalized`);
  return { ...snapshot, blockedReason: { code, message } };
}

function checkClear(value: unknown): void {
  check(hasExactly(value, ["cleared", "clearedAt"]), "goal clear must have exactly cleared and clearedAt fields");
  const { cleared, clearedAt } = value;
  check(hasExactly(cleared, ["id", "revision"]), "goal clear tombstone must have exactly id and revision fields");
  check(isName(cleared["id"]), "goal clear tombstone id must be a non-empty string");
  check(isPositive(cleared["revision"]), "goal clear tombstone revision must be a positive whole number");
  check(isCount(clearedAt), "goal clear timestamp must be a whole number");
}

function hasExactly(value: unknown, names: readonly string[]): value is Record<string, unknown> {
  // With as many keys as names and each name present, there is no room for another key. A
  // tombstone with id, revision and a third field fails on the count, 3 against 2.
  return isJsonObject(value) && Object.keys(value).length === names.length && names.every((name) => name in value);
}

function isName(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

/**
 * Stored text must already be trimmed: " Ship" is refused, not repaired. The service trims before
 * it appends.
 */
function isNormalized(value: unknown): value is string {
  return isName(value) && value === value.trim();
}

/**
 * Zero is a valid count of rounds started, but no valid revision, round number or limit.
 */
export function isPositive(value: unknown): value is number {
  return isCount(value) && value > 0;
}
