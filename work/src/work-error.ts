import type { JsonObject } from "@plenvaro/contracts";
import { HarnessError } from "@quorvane-ai/kiv-error";

export type WorkErrorCode = "invalid_input" | "not_found" | "forbidden" | "conflict";

/** Its message is shown to people, and its code is that of the API. */
export class WorkError extends HarnessError {
  declare readonly code: WorkErrorCode;
  readonly details: JsonObject | undefined;

  constructor(code: WorkErrorCode, message: string, details?: JsonObject) {
    super(message, code);
    this.details = details;
  }
}
