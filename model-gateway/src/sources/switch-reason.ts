import { isRecord } from "@quorvane-ai/kiv-util-values";
import { GatewayError, isModelsAnswer, ProviderError } from "../errors.ts";
import { isTimeoutOrAbort } from "../wire/net-cause.ts";
import { quorvaneQuotaKindOf } from "./quota-errors.ts";

export type SwitchReason = "quota" | "auth" | "unreachable";

/** Why another source might do better. Nothing when the fault lies with the request. */
export function sourceSwitchReasonOf(error: unknown): SwitchReason | undefined {
  if (error instanceof GatewayError) return reasonOfRefusal(error);
  if (error instanceof ProviderError) return isModelsAnswer(error) ? undefined : reasonOfStatus(error.status);
  return isTimeoutOrAbort(error) || (isRecord(error) && error.code === "ETIMEDOUT") ? "unreachable" : undefined;
}

function reasonOfRefusal(error: GatewayError): SwitchReason | undefined {
  if (error.code === "rate_limited" || quorvaneQuotaKindOf(error)) return "quota";
  if (error.code === "unauthenticated") return "auth";
  return error.code === "provider_unavailable" ? reasonOfStatus(statusInAttempts(error.details)) : undefined;
}

function reasonOfStatus(status: number | undefined): SwitchReason | undefined {
  if (status === 401 || status === 403) return "auth";
  if (status === 402 || status === 429) return "quota";
  // After a redirect or a 404 the model isn't at this address.
  if (status === undefined || status < 400 || status === 404 || status === 408 || status >= 500) return "unreachable";
  return undefined;
}

/** The last HTTP status among the `attempts` of an error's details. */
export function statusInAttempts(details: unknown): number | undefined {
  const attempts: unknown[] = isRecord(details) && Array.isArray(details.attempts) ? details.attempts : [];
  return attempts
    .map((attempt) => (isRecord(attempt) ? attempt.status : undefined))
    .findLast((status) => typeof status === "number");
}
