/**
 * - `invalid-record`: a record doesn't match its schema; `detail` says which.
 * - `write-failed`: nothing changed; the write can be tried again.
 * - `unknown-state`: part of a write may have landed; the domain serves again after it was closed and opened anew.
 * - `already-open`: a domain is open once at a time.
 * - `closed`: the domain was closed, or storage is shutting down.
 */
export type DomainErrorCode = "invalid-record" | "write-failed" | "unknown-state" | "already-open" | "closed";

export interface DomainErrorOptions extends ErrorOptions {
  /** The place of an invalid record. The table of a global record is "". */
  detail?: { readonly table: string; readonly key: string };
}

export class DomainError extends Error {
  override readonly name = "DomainError";
  readonly code: DomainErrorCode;
  declare readonly detail?: { readonly table: string; readonly key: string };

  constructor(code: DomainErrorCode, message: string, options: DomainErrorOptions = {}) {
    super(message, options);
    this.code = code;
    if (options.detail !== undefined) this.detail = options.detail;
  }
}
