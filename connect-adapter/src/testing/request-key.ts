/*
 * Builds a readable key from a request's method, path, sorted query, bearer token, two headers and
 * body hash, so that a recorded request can be found again.
 */
import { createHash } from "node:crypto";

export interface RequestKey {
  key: string;
  method: string;
  /** With its query sorted by name. */
  path: string;
}

/** Tells requests apart, whatever the order of their query. */
export function requestKey(url: string, init: RequestInit = {}, redact = (token: string) => token): RequestKey {
  const { pathname, searchParams } = new URL(url);
  const method = (init.method ?? "GET").toUpperCase();
  // Sorts by name alone, and stably: `b=2&a=1&a=0` becomes `a=1&a=0&b=2`, where the two values of
  // `a` keep their order because it may matter.
  const query = [...searchParams].toSorted(([a], [b]) => (a < b ? -1 : Number(a > b)));
  const path = pathname + (query.length > 0 ? `?${query.map(([name, value]) => `${name}=${value}`).join("&")}` : "");
  const headers = new Headers(init.headers);
  const authorization = headers.get("authorization") ?? "";
  const token = authorization.startsWith("Bearer ") ? redact(authorization.slice("Bearer ".length)) : "";
  const body = typeof init.body === "string" ? init.body : "";
  const parts = [
    method,
    path,
    `auth=${token}`,
    `alias=${headers.get("x-revev-connector-alias") ?? ""}`,
    `idem=${headers.get("idempotency-key") ?? ""}`,
    `body=${createHash("sha256").update(body).digest("hex")}`,
  ];
  return { key: parts.join(" | "), method, path };
}
