/*
 * Gives failures about working directories their own error class, with a helper for the commonest
 * shape.
 */
import { HarnessError } from "@quorvane-ai/kiv-error";

export class WorkingDirectoryError extends HarnessError {
  declare readonly code: "WORKING_DIRECTORY_INVALID" | "WORKING_DIRECTORY_NOT_FOUND";

  constructor(message: string, code: WorkingDirectoryError["code"], options?: ErrorOptions) {
    super(message, code, options);
  }
}

export function directoryNotFound(path: string): WorkingDirectoryError {
  // `JSON.stringify` quotes the path and escapes line breaks, so the message stays on one line.
  const message = `working-directory: directory does not exist: ${JSON.stringify(path)}`;
  return new WorkingDirectoryError(message, "WORKING_DIRECTORY_NOT_FOUND");
}
