/*
 * Defines the errors of this package, each with a code that callers can test instead of the
 * message. Exceeding the depth limit has a class of its own, which keeps both numbers and uses a
 * code outside the shared list.
 */
import { HarnessError } from "@quorvane-ai/kiv-error";

export type SubagentErrorCode =
  | "ACTIVATION_CLOSING"
  | "ACTIVATION_LIMIT_REACHED"
  | "ACTIVATION_TEARDOWN_FAILED"
  | "CONTINUATION_UNAVAILABLE"
  | "DRAINING"
  | "DUPLICATE_NAME"
  | "DUPLICATE_PROVIDER"
  | "INPUT_CLOSED"
  | "INVALID_NAME"
  | "MEMBER_NOT_FOUND"
  | "MODEL_DOES_NOT_SUPPORT_IMAGES"
  | "NOT_CONTINUABLE"
  | "NOT_RESUMABLE"
  | "PERSISTENCE_UNAVAILABLE"
  | "PRESET_UNAVAILABLE"
  | "PROVIDER_NOT_FOUND"
  | "SUBAGENT_CONTROL_PROJECTIONS_UNAVAILABLE"
  | "SUBAGENT_CONTROL_QUERY_UNAVAILABLE"
  | "UNAUTHORIZED"
  | "UNSUPPORTED_CAPABILITY";

export class SubagentError extends HarnessError {
  /**
   * Only narrows the type of the inherited field. Without "declare", a field defined here could
   * overwrite with undefined what the base constructor has set.
   */
  declare readonly code: SubagentErrorCode;

  constructor(message: string, code: SubagentErrorCode, options?: ErrorOptions) {
    super(message, code, options);
  }
}

export class SubagentDepthError extends HarnessError {
  readonly attemptedDepth: number;
  readonly maxDepth: number;

  constructor(attemptedDepth: number, maxDepth: number) {
    super(`subagent depth ${attemptedDepth} exceeds maxDepth ${maxDepth}`, "SUBAGENT_DEPTH_EXCEEDED");
    this.attemptedDepth = attemptedDepth;
    this.maxDepth = maxDepth;
  }
}
