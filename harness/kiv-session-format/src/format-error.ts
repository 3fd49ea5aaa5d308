import { HarnessError } from "@quorvane-ai/kiv-error";

/** A stored header, row or relationship that its format doesn't allow. The message names the member or relation. */
export class SessionFormatError extends HarnessError {
  constructor(message: string, options?: ErrorOptions) {
    super(message, "SESSION_FORMAT", options);
  }
}

/** A log that is well formed and still can't be brought to the next version. The stored log stays as it is. */
export class SessionFormatUnsupportedMigrationError extends HarnessError {
  constructor(message: string, options?: ErrorOptions) {
    super(message, "SESSION_FORMAT_UNSUPPORTED_MIGRATION", options);
  }
}
