import { HarnessError } from "@quorvane-ai/kiv-error";

/**
 * - `invalid_input`: the caller's mistake; nothing was sent to the database.
 * - `conflict`: a uniqueness or exclusion rule refused the write, or the connection is held by a transaction.
 * - `backend_error`: every other failure of the database.
 */
export type SqlErrorCode = "invalid_input" | "conflict" | "backend_error";

export class SqlDriverError extends HarnessError {
  declare readonly code: SqlErrorCode;

  constructor(message: string, code: SqlErrorCode, options?: ErrorOptions) {
    super(message, code, options);
  }
}
