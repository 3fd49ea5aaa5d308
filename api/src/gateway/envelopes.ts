/*
 * Wraps handler results as `{ data }` and refusals as `{ error }`, the error carrying the trace id
 * that the gateway put into the context before routing.
 */
import type { ContentfulStatusCode } from "hono/utils/http-status";
import type { ApiError } from "./api-error.ts";
import type { RouteContext } from "./route.ts";

export function ok(context: RouteContext, data: unknown, status: ContentfulStatusCode = 200): Response {
  // A client takes an answer without `data` for a failure.
  return context.json({ data: data ?? null }, status);
}

export function failure(context: RouteContext, error: ApiError): Response {
  return context.json(
    failureEnvelope(error, context.get("rctx").trace_id),
    error.status as ContentfulStatusCode,
    error.headers,
  );
}

export function failureEnvelope({ code, message, details }: ApiError, trace_id: string): object {
  // JSON leaves out `details` when it is undefined, so the key is simply absent.
  return { error: { code, message, details, trace_id } };
}
