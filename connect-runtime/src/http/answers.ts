/*
 * Holds what the routes share: reading the body and the bearer token of a request, and turning an
 * error into an answer. A body that can't be used becomes a RuntimeError, which failureAnswer
 * gives its status.
 */
import type { Context } from "hono";
import { HTTPException } from "hono/http-exception";
import type { z } from "zod";
import { ERROR_STATUS } from "../protocol.ts";
import { RuntimeError } from "../runtime-error.ts";

export function failureAnswer(error: unknown, context: Context): Response {
  if (error instanceof HTTPException) return error.getResponse();
  const known = error instanceof RuntimeError ? error : undefined;
  // Only an unexpected error is logged. The client gets the fixed internal message in place of its
  // text.
  if (!known) process.stderr.write(`${context.req.method} ${context.req.path} failed: ${describe(error)}\n`);
  const { code, message } = known ?? { code: "internal" as const, message: "连接器内部出错了。" };
  return context.json({ error: { code, message } }, ERROR_STATUS[code]);
}

export async function bodyOf<Value>(context: Context, schema: z.ZodType<Value>): Promise<Value> {
  const json: unknown = await context.req.json().catch(() => {
    throw new RuntimeError("invalid_input", "请求体不是合法 JSON。");
  });
  const parsed = schema.safeParse(json);
  if (parsed.success) return parsed.data;
  // Never the values: they may be credentials.
  const places = parsed.error.issues.map(({ path, message }) => `${path.join(".") || "body"}: ${message}`);
  throw new RuntimeError("invalid_input", `请求体不对：${places.join("; ")}`);
}

export function bearerOf(context: Context): string {
  // An absent or malformed header gives an empty string, so callers have no undefined to handle.
  // "bearer abc" gives "abc", but "Bearer a b" doesn't match.
  return /^Bearer (\S+)$/i.exec(context.req.header("authorization") ?? "")?.[1] ?? "";
}

/** Its trace, without the values that a library's error may carry along. */
function describe(error: unknown): string {
  return error instanceof Error ? (error.stack ?? error.message) : String(error);
}
