/*
 * Defines an error with a code, optional JSON details and a trace id, and a shortcut for the code
 * "invalid_input". The shortcut only builds the error; its caller has to throw it.
 */
import type { JsonValue } from "@plenvaro/contracts";
import { HarnessError } from "@quorvane-ai/kiv-error";

export interface KernelErrorOptions extends ErrorOptions {
  details?: JsonValue;
  trace_id?: string;
}

export class KernelError extends HarnessError {
  readonly details: JsonValue | undefined;
  readonly trace_id: string | undefined;

  constructor(code: string, message: string, { details, trace_id, cause }: KernelErrorOptions = {}) {
    // invalidInput may hand on an undefined cause, which counts as none here.
    super(message, code, cause === undefined ? undefined : { cause });
    this.details = details;
    this.trace_id = trace_id;
  }

  /** What callers from outside get to see: not the cause. */
  toJSON(): { code: string; message: string; details?: JsonValue; trace_id?: string } {
    // JSON.stringify calls this method. Details of null are kept, undefined ones left out.
    const { code, message, details, trace_id } = this;
    return { code, message, ...(details !== undefined && { details }), ...(trace_id !== undefined && { trace_id }) };
  }
}

export function invalidInput(message: string, cause?: unknown): KernelError {
  return new KernelError("invalid_input", message, { cause });
}
