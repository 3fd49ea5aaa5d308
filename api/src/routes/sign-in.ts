/*
 * Turns three kinds of secret into a session: the configured session key, a login token and a
 * setup code. The session key and the setup code lead to an address, for which signInAs issues a
 * login token and redeems it at once. A login token goes straight to verifyLogin. These paths meet
 * in signedIn, which sets the cookie and answers with the person and workspace. The browser link
 * stops earlier: it hands back an unspent token for the verify route.
 */
import { z } from "zod";
import { ApiError } from "../gateway/api-error.ts";
import { ok } from "../gateway/envelopes.ts";
import type { GatewayDeps } from "../gateway/gateway-deps.ts";
import { body } from "../gateway/request-body.ts";
import { route, type Route, type RouteContext } from "../gateway/route.ts";
import { setSessionCookie } from "../gateway/session-cookie.ts";
import type { NewSession } from "../identity/credentials.ts";
import { isSameSecret } from "../identity/secrets.ts";
import { personView } from "./session.ts";

const keyBody = z.object({ key: z.string(), email: z.string().optional() });
const verifyBody = z.object({ token: z.string() });
const setupCodeBody = z.object({ code: z.string() });

const SIGN_IN = { method: "post", tag: "identity", auth: "public" } as const;
const SIGNED_IN = "{ person, workspace_id }，并设置会话 cookie";

/** The ways in. Each needs a secret: nobody signs in by an address alone. */
export function signInRoutes(): Route[] {
  return [
    route(
      {
        ...SIGN_IN,
        path: "/v1/auth/session",
        operationId: "exchangeSessionKey",
        summary: "用会话密钥换会话 cookie",
        body: keyBody,
        returns: SIGNED_IN,
      },
      async (context, deps) => signInAs(context, deps, await addressForSessionKey(context, deps)),
    ),
    route(
      {
        ...SIGN_IN,
        path: "/v1/auth/browser-link",
        operationId: "createBrowserLink",
        summary: "用会话密钥换一个一次性的进门 token，给浏览器窗口用",
        body: keyBody,
        returns: "{ token, expires_at }",
      },
      async (context, deps) => ok(context, deps.identity.issueLogin(await addressForSessionKey(context, deps))),
    ),
    route(
      {
        ...SIGN_IN,
        path: "/v1/auth/verify",
        operationId: "verifyLogin",
        summary: "用一次性的进门 token 换会话 cookie",
        body: verifyBody,
        returns: SIGNED_IN,
      },
      async (context, deps) => {
        const session = deps.identity.verifyLogin((await body(context, verifyBody)).token);
        if (!session) throw new ApiError("unauthenticated", "登录链接无效或已过期");
        return signedIn(context, deps, session);
      },
    ),
    route(
      {
        ...SIGN_IN,
        path: "/v1/auth/setup-code",
        operationId: "redeemSetupCode",
        summary: "用服务日志里的主人设置码换会话 cookie",
        body: setupCodeBody,
        returns: SIGNED_IN,
      },
      async (context, deps) => {
        const { code } = await body(context, setupCodeBody);
        // Without a setupCode dependency this is undefined too, so a server that has none answers
        // just as it does to a wrong code.
        const email = await deps.setupCode?.redeem(code);
        if (email === undefined) throw new ApiError("unauthenticated", "设置码不对");
        return signInAs(context, deps, email);
      },
    ),
  ];
}

/** Whom the holder of the session key wants to be: the owner, unless they name somebody else. */
async function addressForSessionKey(context: RouteContext, { options }: GatewayDeps): Promise<string> {
  const { sessionKey } = options;
  // A blank key counts as none configured. This comes before the comparison, so a blank key in the
  // request can't match a blank setting.
  if (!sessionKey?.trim()) throw new ApiError("not_implemented", "这个服务进程没有配 PLENVARO_SESSION_KEY");
  // The owner's address stands in only when the body has no email. It may be undefined as well,
  // which is refused below.
  const { key, email = options.sessionOwnerEmail?.() } = await body(context, keyBody);
  // The key is compared before the address is looked at, so a caller with a wrong key doesn't
  // learn whether an owner is set.
  if (!isSameSecret(key, sessionKey)) throw new ApiError("unauthenticated", "会话密钥不对");
  if (email === undefined) throw new ApiError("invalid_input", "不知道该换成谁的会话");
  return email;
}

function signInAs(context: RouteContext, deps: GatewayDeps, email: string): Response {
  // The token is spent in the same step and doesn't leave the server. Session creation thus stays
  // in verifyLogin for all the ways in.
  const session = deps.identity.verifyLogin(deps.identity.issueLogin(email).token);
  if (!session) throw new ApiError("unauthenticated", "一次性 token 兑换失败");
  return signedIn(context, deps, session);
}

/** The token goes into the cookie only, where no script of the page can read it. */
function signedIn(context: RouteContext, deps: GatewayDeps, session: NewSession): Response {
  setSessionCookie(context, deps, session.session_token);
  return ok(context, { person: personView(session.person), workspace_id: session.workspace_id });
}
