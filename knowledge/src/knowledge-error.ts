/*
 * Narrows the general error to the knowledge code's four codes, so that callers can branch on
 * `code` and not on the message.
 */
import { HarnessError } from "@quorvane-ai/kiv-error";

export type KnowledgeErrorCode = "invalid_input" | "forbidden" | "not_found" | "conflict";

export class KnowledgeError extends HarnessError {
  /**
   * `declare` only narrows the type. A real field would be initialised after `super` returns and
   * overwrite the inherited value.
   */
  declare readonly code: KnowledgeErrorCode;
  declare readonly details?: Record<string, unknown>;

  constructor(code: KnowledgeErrorCode, message: string, details?: Record<string, unknown>) {
    super(message, code);
    if (details) this.details = details;
  }
}
