/*
 * An error whose code is one of two fixed strings; it sets details only when some are given.
 */
import { HarnessError } from "@quorvane-ai/kiv-error";

export type SkillErrorCode = "invalid_input" | "not_found";

export class SkillError extends HarnessError {
  declare readonly code: SkillErrorCode;
  declare readonly details?: unknown;

  constructor(code: SkillErrorCode, message: string, details?: unknown) {
    super(message, code);
    if (details !== undefined) this.details = details;
  }
}
