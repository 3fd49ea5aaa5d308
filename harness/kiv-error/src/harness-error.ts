/**
 * The base of the harness's coded errors.
 *
 * The message is for people and models: what failed and, where there is one, the safe next step. Programs route on
 * `code`, which stays the same when the wording changes. A subclass narrows its codes with
 * `declare readonly code: "NOT_FOUND" | "BUSY"`.
 */
export class HarnessError extends Error {
  readonly code: string;

  constructor(message: string, code: string, options?: ErrorOptions) {
    super(message, options);
    this.name = new.target.name;
    this.code = code;
  }
}

/** The words of whatever was thrown. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
