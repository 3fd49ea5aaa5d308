import { ApiError, type ApiErrorCode } from "@plenvaro/api";
import type { z } from "zod";
import type { CloudAnswer } from "../cloud-answer.ts";

const ORDERS = "/v1/services/orders";

export const SERVICE_ORDER_CLOUD_PATHS = {
  catalogue: "/v1/services",
  intents: "/v1/services/intents",
  orders: ORDERS,
  order: (id: string) => `${ORDERS}/${encodeURIComponent(id)}`,
  /** The order that this key has placed. */
  byKey: (key: string) => `${ORDERS}?idempotency_key=${encodeURIComponent(key)}`,
} as const;

export const SERVICE_ACTOR = { kind: "system", id: "paid-services" } as const;

const CODES: ReadonlyMap<number, ApiErrorCode> = new Map([
  [400, "invalid_input"],
  [401, "unauthenticated"],
  [402, "budget_exhausted"],
  [403, "forbidden"],
  [404, "not_found"],
  [409, "conflict"],
  [410, "not_found"],
  [413, "invalid_input"],
  [429, "rate_limited"],
  [501, "not_implemented"],
]);

/** The body of a success, or an error in the cloud's words. `action` says what was to be done. */
export function serviceAnswer<Value>(answer: CloudAnswer, action: string, schema: z.ZodType<Value>): Value {
  if (!answer.ok) throw serviceError(answer, action);
  const read = schema.safeParse(answer.data);
  if (read.success) return read.data;
  throw new ApiError("provider_error", `云上${action}的回答读不懂，更新到最新版再试。`, { cause: read.error });
}

export function serviceError({ status, message, details }: CloudAnswer, action: string): ApiError {
  if (status === 0) return new ApiError("provider_unavailable", `云上暂时${action}不了（联系不上），稍后再试一次。`);
  const code = CODES.get(status) ?? "provider_error";
  // A person whose login here is fine must not be sent to log in anew.
  const own = status === 401 || status === 402 ? { status: status === 402 ? 402 : 502 } : {};
  return new ApiError(code, message ?? `云上这一次没有${action}成（HTTP ${status}）。`, {
    ...own,
    ...(details && { details }),
  });
}
