import { HarnessError } from "@quorvane-ai/kiv-error";

/**
 * - `invalid_input`: a bad key, metadata name or setting.
 * - `forbidden`: the bucket refused access.
 * - `backend_error`: every other failure of the storage.
 */
export type BlobErrorCode = "invalid_input" | "forbidden" | "backend_error";

export class BlobError extends HarnessError {
  declare readonly code: BlobErrorCode;
  /** What a program can read beside the message. */
  declare readonly details?: Record<string, unknown>;

  constructor(
    message: string,
    code: BlobErrorCode,
    options: ErrorOptions & { details?: Record<string, unknown> } = {},
  ) {
    super(message, code, options);
    if (options.details) this.details = options.details;
  }
}
