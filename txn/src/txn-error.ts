import type { JsonValue } from "@plenvaro/contracts";
import { HarnessError } from "@quorvane-ai/kiv-error";

/**
 * - `not_found`: there is no such card or change.
 * - `conflict`: it is in a state that doesn't allow this, or somebody else is applying to the same target.
 * - `not_approved`: nobody has approved it.
 * - `halted`: the halt holds it back.
 */
export type TxnErrorCode = "not_found" | "conflict" | "invalid_input" | "forbidden" | "not_approved" | "halted";

export class TxnError extends HarnessError {
  declare readonly code: TxnErrorCode;
  readonly details: JsonValue | undefined;

  constructor(code: TxnErrorCode, message: string, details?: JsonValue) {
    super(message, code);
    this.details = details;
  }
}
