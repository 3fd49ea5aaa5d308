/*
 * Turns a failure of the model client into an error whose kind tells the caller what went wrong
 * with the subscription. The client's own code is looked at first, then the status, and the
 * wording of the message only when neither settles it.
 */
import type { ModelClientError } from "@quorvane-ai/kiv-llm-client";

export type SubscriptionErrorKind = "sign_in" | "expired" | "rate_limited" | "model_unavailable" | "other";

export class SubscriptionChatError extends Error {
  override readonly name = "SubscriptionChatError";
  readonly kind: SubscriptionErrorKind;
  /** The subscription's HTTP status. */
  readonly status: number | undefined;

  constructor(message: string, kind: SubscriptionErrorKind, status?: number) {
    super(message);
    this.kind = kind;
    this.status = status;
  }
}

/** The first that matches decides. */
const KINDS: readonly (readonly [SubscriptionErrorKind, RegExp])[] = [
  [
    "model_unavailable",
    /model_not_found|(?:unknown|unsupported) model|access to (?:the |this )?model|\bmodel\b.{0,80}?(?:does not exist|not (?:found|available|supported when))/i,
  ],
  ["rate_limited", /\b429\b|rate.?limit|usage.?limit|too many requests|quota/i],
  ["expired", /\b40[13]\b|unauthori[sz]ed|forbidden|expired|invalid.?grant|refresh|oauth|log.?in|sign.?in/i],
];

export function subscriptionErrorKind(message: string): SubscriptionErrorKind {
  // A message like "model x not found (403)" fits two patterns and becomes model_unavailable, as
  // that one is tried first.
  return KINDS.find(([, pattern]) => pattern.test(message))?.[0] ?? "other";
}

/** An outage says nothing about the sign-in, whatever words it comes with: the person isn't sent to sign in again. */
export function subscriptionChatError({ code, message, status }: ModelClientError): SubscriptionChatError {
  if (code === "NOT_SIGNED_IN" || code === "SIGN_IN_FAILED") return new SubscriptionChatError(message, "sign_in");
  // A missing status counts as 0, so it alone never makes an outage. A 503 that says
  // "unauthorized" becomes "other", not "expired".
  const isOutage = code === "TRANSPORT" || code === "TIMEOUT" || (status ?? 0) >= 500;
  return new SubscriptionChatError(message, isOutage ? "other" : subscriptionErrorKind(message), status);
}
