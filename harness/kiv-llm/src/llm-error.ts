import { HarnessError } from "@quorvane-ai/kiv-error";
import { type LlmFailure, freezeFailure, messageOf } from "./failure.ts";

/** The request holds more images than its route takes; `offloadImages` says how many too many. */
export const IMAGE_OFFLOAD_REQUIRED_CODE = "IMAGE_OFFLOAD_REQUIRED";

export interface LlmErrorOptions extends Omit<LlmFailure, "message" | "code"> {
  readonly cause?: unknown;
}

/** A failure on the way to a model, at the model or on the way back. */
export class LlmError extends HarnessError {
  /** What is left of the error where only data can go: in a log, in a finish chunk. */
  readonly failure: LlmFailure;

  constructor(message: string, code: string, options: LlmErrorOptions = {}) {
    const { cause } = options;
    super(message, code, cause === undefined ? undefined : { cause });
    this.failure = freezeFailure({ ...options, message: messageOf(this), code });
  }

  static fromFailure(failure: LlmFailure): LlmError {
    return new LlmError(failure.message, failure.code, failure);
  }
}
