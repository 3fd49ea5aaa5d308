import type { ResolveOptions } from "./resolution.ts";

const brand = Symbol.for("plaxen.ValidationError");

/** A value that doesn't match its schema. The message begins with the place: "$.servers[0].port". */
export class ValidationError extends TypeError {
  override readonly name = "ValidationError";
  readonly [brand] = true;
  /** The options at the place of the failure, with its `path`. */
  readonly options: ResolveOptions;

  constructor(message: string, options: ResolveOptions = {}) {
    const segments = (options.path ?? []).map((key) => (typeof key === "number" ? `[${key}]` : `.${key}`));
    super(segments.length === 0 ? message : `$${segments.join("")} ${message}`);
    this.options = options;
  }

  /** Recognises the errors of every copy of this package in the process. */
  static is(error: unknown): error is ValidationError {
    return error instanceof Error && brand in error;
  }
}
