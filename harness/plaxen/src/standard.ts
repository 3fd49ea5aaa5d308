/*
 * Wraps a parse function that throws in the Standard Schema interface, which reports failures as
 * data. `validate` returns the parsed value, or turns a caught validation error into a single
 * issue with its message and path.
 */
import { ValidationError } from "./validation-error.ts";

/** The part of the Standard Schema interface, version 1, that a synchronous library serves. */
export interface StandardSchema<Input, Output> {
  readonly version: 1;
  readonly vendor: string;
  validate(value: unknown): StandardResult<Output>;
  /** Exists for the type checker alone. */
  readonly types?: { readonly input: Input; readonly output: Output };
}

export type StandardResult<Output> =
  | { readonly value: Output; readonly issues?: undefined }
  | { readonly issues: readonly StandardIssue[] };

export interface StandardIssue {
  readonly message: string;
  readonly path?: readonly PropertyKey[];
}

export function standardFace<Output>(parse: (value: unknown) => Output): StandardSchema<unknown, Output> {
  return {
    version: 1,
    vendor: "plaxen",
    validate(value) {
      try {
        return { value: parse(value) };
      } catch (error) {
        // Only mismatches become issues; an error thrown by a transform's callback, for instance,
        // goes on to the caller.
        if (!ValidationError.is(error)) throw error;
        return { issues: [{ message: error.message, path: error.options.path ?? [] }] };
      }
    },
  };
}
