/*
 * Makes errors for a used-up balance and recognises them again. `quorvaneQuotaError` writes a
 * reason from `QUOTAS` into the details, and `quorvaneQuotaKindOf` reads the kind back from it.
 * The cloud's error has a code of its own, so that function doesn't match it.
 */
import { jsonInAnswer } from "@plenvaro/contracts/text";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { GatewayError } from "../errors.ts";

export const QUORVANE_ACCOUNT_QUOTA_MESSAGE = "Quorvane 账号的额度用完了，充值或等额度恢复后再试。";
export const QUORVANE_API_QUOTA_MESSAGE = "Quorvane API key 的余额不足，充值后再试。";

export type QuorvaneQuotaKind = "account" | "api_key";

/**
 * The two reasons must stay different, because the kind is told by the reason alone.
 */
const QUOTAS = {
  account: { source: "quorvane_account", reason: "account_quota", text: QUORVANE_ACCOUNT_QUOTA_MESSAGE },
  api_key: { source: "quorvane", reason: "quota", text: QUORVANE_API_QUOTA_MESSAGE },
};

export function quorvaneQuotaError(kind: QuorvaneQuotaKind, status: number, message?: string): GatewayError {
  const { source, reason, text } = QUOTAS[kind];
  return new GatewayError("provider_error", message ?? text, { source, reason, status });
}

export function quorvaneQuotaKindOf(error: unknown): QuorvaneQuotaKind | undefined {
  // Checks the shape and not the class, so a plain record with the same code and details is
  // recognised too.
  if (!isRecord(error) || error.code !== "provider_error" || !isRecord(error.details)) return undefined;
  if (error.details.reason === QUOTAS.account.reason) return "account";
  return error.details.reason === QUOTAS.api_key.reason ? "api_key" : undefined;
}

/** Whether an answer of the Quorvane API says that the balance is used up. */
export function isQuorvaneQuotaFailure(status: number, body: string): boolean {
  // A 402 is enough by itself. Other statuses need the words in the body: 429 with
  // "insufficient_quota" counts, 503 with the same body doesn't.
  return status === 402 || (status < 500 && /insufficient[ _-](?:balance|quota)|余额不足/i.test(body));
}

/** For the 402 of the product's cloud. */
export function cloudQuotaError(body: string): GatewayError {
  const answer = jsonInAnswer(body);
  // If the answer is no record, both stay undefined: the default text is used and no reason is
  // added.
  const { message, details } = isRecord(answer) ? answer : {};
  const reason = isRecord(details) ? details.reason : undefined;
  return new GatewayError(
    "budget_exhausted",
    typeof message === "string" && message.trim() ? message : "官方接口说积分不够了，这一次没做。",
    { source: "plenvaro_cloud", status: 402, ...(typeof reason === "string" && { reason }) },
  );
}
