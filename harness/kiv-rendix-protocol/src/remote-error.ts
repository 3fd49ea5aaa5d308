import type { JsonObject } from "@quorvane-ai/kiv-util-values";

/**
 * Every code that may cross the remote boundary, with the shape of its details. A code is an area, "/" and a kind.
 * Packages add theirs by declaration merging; those below are common to all services.
 */
export interface RemoteErrorDetails {
  "gateway/bad-request": JsonObject;
  "gateway/cancelled": JsonObject;
  "gateway/internal": JsonObject;
}

export type RemoteErrorCode = keyof RemoteErrorDetails;

/** The only error that reaches a remote caller as it is. Its cause stays in the process. */
export class RemoteError<Code extends RemoteErrorCode = RemoteErrorCode> extends Error {
  readonly code: Code;
  readonly details: RemoteErrorDetails[Code];
  /** Recognises an error that comes from another copy of this package. */
  readonly isKIVRemoteError = true;

  constructor(code: Code, message: string, details: RemoteErrorDetails[Code], options?: ErrorOptions) {
    super(message, options);
    this.name = "RemoteError";
    this.code = code;
    this.details = details;
  }
}

/** A remote error of any code: testing `code` tells the shape of `details`. */
export type AnyRemoteError = { [Code in RemoteErrorCode]: RemoteError<Code> }[RemoteErrorCode];

/** The remote error that a failure is or was caused by. */
export function remoteErrorOf(failure: unknown): AnyRemoteError | undefined {
  const seen = new Set<unknown>();
  for (let error = failure; isObject(error) && !seen.has(error); error = error.cause) {
    if (error.isKIVRemoteError === true) return error as unknown as AnyRemoteError;
    seen.add(error);
  }
  return undefined;
}

function isObject(value: unknown): value is { isKIVRemoteError?: unknown; cause?: unknown } {
  return typeof value === "object" && value !== null;
}
