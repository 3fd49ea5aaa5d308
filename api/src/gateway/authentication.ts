import { bearerToken } from "../identity/credentials.ts";
import type { Principal } from "../identity/records.ts";
import { ApiError } from "./api-error.ts";
import type { GatewayDeps } from "./gateway-deps.ts";
import { readCookie, sessionCookieNameOf } from "./session-cookie.ts";

/** A request or an upgrade, as far as it says who is calling. */
export interface Caller {
  /** The credential that the caller put there itself, unlike a cookie. */
  bearer: string | undefined;
  /** Asked with names in lower case. */
  header(name: string): string | undefined;
  /** Whether another site could do harm by making a browser send it: true for a write and for an upgrade. */
  needsOwnOrigin: boolean;
}

export function authenticateCaller(
  { identity, options }: Pick<GatewayDeps, "identity" | "options">,
  caller: Caller,
): { principal: Principal; token: string } {
  const bearer = caller.bearer?.trim();
  const credential = bearer || readCookie(caller.header("cookie"), sessionCookieNameOf(options));
  if (!credential) throw new ApiError("unauthenticated", "缺少 Authorization: Bearer <token> 或会话 cookie");
  const principal = requirePrincipal(identity, credential);
  if (!bearer && caller.needsOwnOrigin && isFromAnotherOrigin(caller, options.serverUrl)) {
    throw new ApiError("forbidden", "会话 cookie 只能由本服务自己的页面使用（Origin 不符）");
  }
  const workspace = caller.header("x-workspace")?.trim();
  if (workspace && workspace !== principal.workspace_id) {
    throw new ApiError("forbidden", "凭据不属于 X-Workspace 指定的工作区");
  }
  return { principal, token: bearerToken(credential) };
}

export function requirePrincipal(identity: GatewayDeps["identity"], credential: string): Principal {
  const principal = identity.authenticate(credential);
  if (!principal) throw new ApiError("unauthenticated", "凭据无效或已过期");
  return principal;
}

/** SameSite doesn't do this: to a browser, every port of 127.0.0.1 is the same site. */
function isFromAnotherOrigin(caller: Caller, serverUrl = ""): boolean {
  const named = caller.header("origin");
  if (named === undefined) return false;
  const page = URL.parse(named);
  if (page?.protocol !== "http:" && page?.protocol !== "https:") return true;
  // Behind a proxy only the page knows the scheme.
  const ownAddresses = [`${page.protocol}//${caller.header("host") ?? ""}`, serverUrl];
  return !ownAddresses.some((address) => URL.parse(address)?.origin === page.origin);
}
