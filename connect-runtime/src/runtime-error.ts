import { HarnessError } from "@quorvane-ai/kiv-error";
import type { ErrorCode } from "./protocol.ts";

/** A failure that the caller is told of, in these words. */
export class RuntimeError extends HarnessError {
  declare readonly code: ErrorCode;
  /** What the provider said. */
  readonly details: unknown;

  constructor(code: ErrorCode, message: string, details?: unknown, options?: ErrorOptions) {
    super(message, code, options);
    this.details = details;
  }
}
