import { fourDigitYearEpoch, isFourDigitYearInstant } from "./instant.ts";
import { canonicalizeTimeZone } from "./time-zone.ts";

export type RecurrenceRefusal = "syntax" | "density" | "time_zone";

/** Stays inside this package: callers get it as a rejection. */
export class RecurrenceInputError extends Error {
  override readonly name = "RecurrenceInputError";
  readonly reason: RecurrenceRefusal;

  constructor(reason: RecurrenceRefusal, message: string, options?: ErrorOptions) {
    super(message, options);
    this.reason = reason;
  }
}

export interface Occurrence {
  /** The latest occurrence that has passed. Those missed before it are dropped. */
  readonly occurrenceAt: string;
  /** Absent when the rule has run out. */
  readonly nextScheduledAt?: string;
}

export interface Recurrence {
  /** The form in which the rule is stored. */
  readonly expression: string;
  readonly timeZone: string;
  /** The first occurrence strictly after an instant. */
  next(after: number): string | undefined;
  /** What is due at `acceptedAt`, for a record that waits for `scheduledAt`. */
  resolve(scheduledAt: string, acceptedAt: number): Occurrence;
}

export type RecurrenceResult =
  | { readonly kind: "accepted"; readonly rule: Recurrence }
  | {
      readonly kind: "rejected";
      readonly reason: RecurrenceRefusal;
      readonly detail: string;
      readonly cause?: unknown;
    };

export function syntaxError(message: string): RecurrenceInputError {
  return new RecurrenceInputError("syntax", message);
}

export function parseRecurrence(parse: () => Recurrence): RecurrenceResult {
  try {
    return { kind: "accepted", rule: Object.freeze(parse()) };
  } catch (error) {
    if (!(error instanceof RecurrenceInputError)) throw error;
    const { reason, message, cause } = error;
    return { kind: "rejected", reason, detail: message, ...(cause !== undefined && { cause }) };
  }
}

/** The canonical name of a rule's zone. `label` is what the rule calls it. */
export function recurrenceZone(zone: string, label: string): string {
  const result = canonicalizeTimeZone(zone);
  if (result.kind === "accepted") return result.timeZone;
  const options = result.reason === "unsupported" ? { cause: result.cause } : {};
  throw new RecurrenceInputError("time_zone", `${label} must be UTC or a valid IANA Area/Location name.`, options);
}

/** The instant of `scheduledAt`, once it is certain that a dispatch at `acceptedAt` doesn't come before it. */
export function recurrenceDecision(scheduledAt: string, acceptedAt: number): number {
  const saved = fourDigitYearEpoch(scheduledAt);
  if (!isFourDigitYearInstant(acceptedAt) || saved.kind === "rejected" || acceptedAt < saved.epoch) {
    throw new RangeError("Recurrence decision must be representable and at or after its committed target");
  }
  return saved.epoch;
}

export function occurrenceOf(latest: number, nextScheduledAt: string | undefined): Occurrence {
  const occurrenceAt = new Date(latest).toISOString();
  return Object.freeze(nextScheduledAt === undefined ? { occurrenceAt } : { occurrenceAt, nextScheduledAt });
}
