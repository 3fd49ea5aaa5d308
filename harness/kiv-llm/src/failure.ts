import { errorChain } from "./error-chain.ts";

/** What is known about a failed call. Frozen; members without a value are absent. */
export interface LlmFailure {
  readonly message: string;
  readonly code: string;
  /** The HTTP status. */
  readonly status?: number;
  /** How long the provider asks to wait before the next attempt. */
  readonly providerRetryAfterMs?: number;
  readonly requestId?: string;
  /** How many more of the oldest images must be offloaded before the call can succeed. */
  readonly offloadImages?: number;
}

type FailureDetails = Omit<LlmFailure, "message" | "code">;

const DETAIL_FORMS: Readonly<Record<keyof FailureDetails, (value: unknown) => boolean>> = {
  status: (value) => isWithin(value, 100, 599),
  providerRetryAfterMs: isDelay,
  requestId: isText,
  offloadImages: (value) => isWithin(value, 1, Number.MAX_SAFE_INTEGER),
};
const DETAILS = Object.keys(DETAIL_FORMS) as (keyof FailureDetails)[];

/** The failure that a value describes, if its members have the right form. */
export function failureSnapshot(value: unknown): LlmFailure | undefined {
  if (typeof value !== "object" || value === null) return undefined;
  try {
    const { message, code, status, providerRetryAfterMs, requestId, offloadImages } = value as Record<string, unknown>;
    if (!isText(message) || !isText(code)) return undefined;
    const details = { status, providerRetryAfterMs, requestId, offloadImages };
    const areWellFormed = DETAILS.every((name) => details[name] === undefined || DETAIL_FORMS[name](details[name]));
    return areWellFormed ? freezeFailure({ message, code, ...(details as FailureDetails) }) : undefined;
  } catch {
    // The errors of some client libraries throw when a member is read. Such a value describes nothing.
    return undefined;
  }
}

/** What is known about anything that was thrown. */
export function normalizeLlmFailure(thrown: unknown): LlmFailure {
  try {
    if (Error.isError(thrown)) return failureOf(thrown);
  } catch {
    // A member of the error throws when it is read.
  }
  return freezeFailure({ message: errorChain(thrown) || "no message", code: "UNKNOWN" });
}

function failureOf(error: Error & { code?: unknown; failure?: unknown }): LlmFailure {
  const { code, failure } = error;
  const own = failureSnapshot(failure);
  if (own !== undefined && own.code === code) return own;
  return freezeFailure({ message: messageOf(error), code: isText(code) ? code : "UNKNOWN" });
}

/** The error's message. Some have none, such as that of a refused connection; they go by their name. */
export function messageOf(error: Error): string {
  return error.message || error.name || "Error";
}

/** Leaves out a detail that has no value or an impossible one, such as the status 999: it would void the others too. */
export function freezeFailure(failure: LlmFailure): LlmFailure {
  const { message, code } = failure;
  const details = DETAILS.filter((name) => DETAIL_FORMS[name](failure[name])).map((name) => [name, failure[name]]);
  return Object.freeze({ message, code, ...(Object.fromEntries(details) as FailureDetails) });
}

function isText(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

function isWithin(value: unknown, least: number, most: number): value is number {
  return Number.isSafeInteger(value) && (value as number) >= least && (value as number) <= most;
}

function isDelay(value: unknown): value is number {
  return Number.isFinite(value) && (value as number) > 0;
}
