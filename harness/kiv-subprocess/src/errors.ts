import { HarnessError } from "@quorvane-ai/kiv-error";

/** A program that can't be started as it was described. */
export class SubprocessError extends HarnessError {}

export class SubprocessExecutableNotFoundError extends SubprocessError {
  declare readonly code: "SUBPROCESS_EXECUTABLE_NOT_FOUND";

  constructor(message: string) {
    super(message, "SUBPROCESS_EXECUTABLE_NOT_FOUND");
  }
}
