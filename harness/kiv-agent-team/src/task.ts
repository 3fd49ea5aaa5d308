/*
 * Defines what a team task is and turns unknown values into one. The types serve the compiler,
 * while `parseTask` applies one rule per member at run time and throws a TypeError at the first
 * that fails. Failures with a team error code have a class of their own.
 */
import { type Brand, brandString, type SessionId } from "@quorvane-ai/kiv-brand";
import { HarnessError } from "@quorvane-ai/kiv-error";
import { isCount, isJsonObject } from "@quorvane-ai/kiv-util-values";

export type TeamId = Brand<string, "TeamId">;
export const TeamId = (id: string): TeamId => brandString<TeamId>(id);
export type TeamTaskId = Brand<string, "TeamTaskId">;
export const TeamTaskId = (id: string): TeamTaskId => brandString<TeamTaskId>(id);

/**
 * The one list behind both the type and the check in `MEMBER_RULES`, so a status added here
 * reaches both.
 */
const STATUSES = ["pending", "in_progress", "completed", "deleted"] as const;
export type TaskStatus = (typeof STATUSES)[number];

export const TASK_ACTIONS = ["claim", "release", "edit", "assign", "complete", "reopen", "delete"] as const;
export type TaskAction = (typeof TASK_ACTIONS)[number];

export interface TaskOwner {
  readonly ownerId: SessionId;
  /** "lead", or the path of a member that has one. */
  readonly ownerName?: string;
}

export interface TeamTask extends Partial<TaskOwner> {
  readonly id: TeamTaskId;
  /** 1 for a new task, and one more with every change. */
  readonly revision: number;
  readonly subject: string;
  readonly description: string;
  readonly status: TaskStatus;
  readonly blockedBy: readonly TeamTaskId[];
  /** The paths that it will write, relative to the workspace. */
  readonly writeScopes: readonly string[];
}

export type TeamErrorCode =
  | "TEAM_BOARD_FAILED"
  | "TEAM_DISABLED"
  | "TEAM_INVALID_ARGUMENT"
  | "TEAM_INVALID_TRANSITION"
  | "TEAM_INVALID_WRITE_SCOPE"
  | "TEAM_MEMBER_NOT_FOUND"
  | "TEAM_NOT_TASK_OWNER"
  | "TEAM_STALE_REVISION"
  | "TEAM_TASK_BLOCKED"
  | "TEAM_TASK_DEPENDENCY_CYCLE"
  | "TEAM_TASK_NOT_FOUND";

export class TeamError extends HarnessError {
  /**
   * `declare` narrows the inherited type without creating a field, which could otherwise overwrite
   * what the base constructor has set.
   */
  declare readonly code: TeamErrorCode;

  constructor(message: string, code: TeamErrorCode, options?: ErrorOptions) {
    super(message, code, options);
  }
}

const isText = (value: unknown): boolean => typeof value === "string";
const isName = (value: unknown): boolean => isText(value) && value !== "";
const isNameList = (value: unknown): boolean => Array.isArray(value) && value.every(isName);

/**
 * Keyed by every member of `TeamTask`, optional ones too, so a new member doesn't compile until it
 * has a rule.
 */
const MEMBER_RULES: Readonly<Record<keyof TeamTask, (value: unknown) => boolean>> = {
  id: isName,
  revision: (value) => isCount(value) && value > 0,
  subject: isText,
  description: isText,
  status: (value) => STATUSES.some((status) => status === value),
  blockedBy: isNameList,
  writeScopes: isNameList,
  // A task without an owner passes, but null or an empty id doesn't.
  ownerId: (value) => value === undefined || isName(value),
  ownerName: (value) => value === undefined || isText(value),
};

export function parseTask(value: unknown): TeamTask {
  if (!isJsonObject(value)) throw new TypeError("a team task must be an object");
  // Rules run in the order written above: with a good id, revision 0 and a numeric subject, the
  // error names only the revision.
  const wrong = Object.entries(MEMBER_RULES).find(([member, holds]) => !holds(value[member]));
  if (wrong !== undefined) throw new TypeError(`a team task has an invalid ${wrong[0]}`);
  // This is the same object that came in, not a copy, and members without a rule stay on it
  // unchecked.
  return value as unknown as TeamTask;
}
