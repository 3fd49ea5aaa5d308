/*
 * Gives file system failures one error class, whose codes come from a fixed list that also yields
 * their type.
 */
import { HarnessError } from "@quorvane-ai/kiv-error";

export const FS_ERROR_CODES = [
  "FS_ABORTED",
  "FS_NOT_FOUND",
  "FS_NOT_REGULAR_FILE",
  "FS_NOT_TEXT",
  "FS_TOO_LARGE",
  "FS_IO_ERROR",
  "FS_PERMISSION_DENIED",
  "FS_STALE_VERSION",
  "FS_NOT_OBSERVED",
  "FS_EDIT_NOT_FOUND",
  "FS_AMBIGUOUS_EDIT",
  "FS_SANDBOX_DENIED",
  "FS_ALREADY_EXISTS",
] as const;

export type FsErrorCode = (typeof FS_ERROR_CODES)[number];

export class FsError extends HarnessError {
  /**
   * `declare` only narrows the inherited type; a real field could overwrite what `super` has set.
   */
  declare readonly code: FsErrorCode;

  constructor(message: string, code: FsErrorCode, options?: ErrorOptions) {
    super(message, code, options);
  }
}
