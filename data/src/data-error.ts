import { HarnessError } from "@quorvane-ai/kiv-error";

/**
 * - `invalid_input`: the caller's mistake.
 * - `forbidden`: the actor's grants don't allow this write.
 * - `not_found`: there is no such record, or none that the actor may change.
 * - `conflict`: the id is taken, the record has changed meanwhile, or its subject has been erased.
 * - `backend_error`: what is stored can't be opened with the present data key.
 */
export type DataErrorCode = "invalid_input" | "forbidden" | "not_found" | "conflict" | "backend_error";

export class DataError extends HarnessError {
  declare readonly code: DataErrorCode;

  constructor(message: string, code: DataErrorCode, options?: ErrorOptions) {
    super(message, code, options);
  }
}
