/**
 * - `malformed-medium`: a name or the stored data can't be used.
 * - `unknown-state`: a write failed and part of it may have landed.
 * - `unknown-name`: no backend or facility has that name.
 * - `name-taken`: another backend or facility has it.
 */
export type StorageErrorCode = "malformed-medium" | "unknown-state" | "unknown-name" | "name-taken";

export class StorageError extends Error {
  override readonly name = "StorageError";
  readonly code: StorageErrorCode;

  constructor(code: StorageErrorCode, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}
