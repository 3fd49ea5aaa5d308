import { HarnessError } from "@quorvane-ai/kiv-error";

/** The name of the program, with which its messages begin. */
export const BIN_NAME = "kiv";

/** The harness can't start, or a profile can't be used, as it is. The message is meant for the terminal. */
export class BootError extends HarnessError {
  declare readonly code:
    | "INVALID_PROFILE"
    | "PROFILE_NOT_FOUND"
    | "BUNDLE_NOT_FOUND"
    | "INVALID_PATCHES"
    | "INVALID_JSON"
    | "INVALID_COMPATIBILITY"
    | "RESERVED_VARIABLE";

  constructor(binName: string, message: string, code: BootError["code"], options?: ErrorOptions) {
    super(`${binName}: ${message}`, code, options);
  }
}
