/*
 * Writes, clears and reads the cookie that carries a session token. Setting and clearing share one
 * writer, so both use the same name and path; a browser needs that to replace the cookie it holds
 * instead of keeping a second one.
 */
import { setCookie } from "hono/cookie";
import { DEFAULT_SESSION_TTL } from "../identity/credentials.ts";
import type { GatewayDeps, GatewayOptions } from "./gateway-deps.ts";
import type { RouteContext } from "./route.ts";

export const SESSION_COOKIE = "plenvaro_session";
/**
 * Max-Age counts seconds while the lifetime is in milliseconds: 43,200,000 / 1000 = 43,200, which
 * is twelve hours.
 */
export const SESSION_MAX_AGE_SECONDS = DEFAULT_SESSION_TTL / 1000;

export function sessionCookieNameOf(options: GatewayOptions): string {
  return options.sessionCookieName ?? SESSION_COOKIE;
}

export function readCookie(header: string | undefined, name: string): string | undefined {
  for (const pair of header?.split(";") ?? []) {
    const equals = pair.indexOf("=");
    // The whole trimmed name has to match, and a part without "=" is skipped. The first match
    // decides, even if its value can't be decoded.
    if (equals < 0 || pair.slice(0, equals).trim() !== name) continue;
    try {
      return decodeURIComponent(pair.slice(equals + 1).trim());
    } catch {
      // No token of ours looks like that, so it is as good as none.
      return undefined;
    }
  }
  return undefined;
}

export function setSessionCookie(context: RouteContext, deps: Pick<GatewayDeps, "options">, token: string): void {
  writeCookie(context, deps.options, token, SESSION_MAX_AGE_SECONDS);
}

export function clearSessionCookie(context: RouteContext, deps: Pick<GatewayDeps, "options">): void {
  // A Max-Age of 0 makes the browser drop the cookie at once.
  writeCookie(context, deps.options, "", 0);
}

function writeCookie(context: RouteContext, options: GatewayOptions, value: string, maxAge: number): void {
  // The same server may be reached through HTTPS from outside, and without it on its own machine.
  const publicUrl = URL.parse(options.serverUrl ?? "");
  // Browsers don't send a Secure cookie back over plain HTTP. So the flag is set only if the
  // request's Host equals that of the public URL, port included.
  const secure = publicUrl?.protocol === "https:" && publicUrl.host === context.req.header("Host");
  setCookie(context, sessionCookieNameOf(options), value, {
    path: "/",
    maxAge,
    httpOnly: true,
    sameSite: "Lax",
    secure,
  });
}
