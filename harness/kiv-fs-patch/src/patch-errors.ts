import { HarnessError } from "@quorvane-ai/kiv-error";

/** The text is no patch. */
export class PatchParseError extends HarnessError {
  declare readonly code: "PATCH_SYNTAX";
  /** The line of the patch where the fault is, counted from 1. */
  readonly lineNumber: number;

  constructor(lineNumber: number, message: string) {
    super(message, "PATCH_SYNTAX");
    this.lineNumber = lineNumber;
  }
}

/** The file doesn't have the lines that a hunk expects. */
export class PatchMismatchError extends HarnessError {
  declare readonly code: "PATCH_MISMATCH";

  constructor(message: string) {
    super(message, "PATCH_MISMATCH");
  }
}
