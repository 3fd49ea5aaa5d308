/*
 * Reports a name or id that the directory's lookups can't find.
 */
import { HarnessError } from "@quorvane-ai/kiv-error";

export class ConnectionDirectoryError extends HarnessError {
  declare readonly code: "not_found";

  constructor(code: "not_found", message: string) {
    super(message, code);
  }
}
