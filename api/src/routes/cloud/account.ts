/*
 * Links a brand to its cloud account, by a mailed link or by logging in with a code or a password,
 * and shows, renews or removes that link. Most steps go through a port resolved for the signed-in
 * actor. The mailed link takes another way: sendLink starts it, and the public callback ends it
 * through `complete`, which gets no actor. The code way takes two requests, first sendCode, then
 * logIn or proveAddress with the same address and the code.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { ok } from "../../gateway/envelopes.ts";
import { queryText } from "../../gateway/query-values.ts";
import { body } from "../../gateway/request-body.ts";
import { route, type Route } from "../../gateway/route.ts";
import { orgRouteKinds } from "../org/org-requests.ts";

const Email = z.string().trim().max(320).pipe(z.email());
const EmailBody = z.object({ email: Email });
const CodeBody = EmailBody.extend({ code: z.string().trim().min(4).max(12) });
/**
 * The union takes the first form that fits, and an object schema drops keys it doesn't know. A
 * body with code "1234" and a password is therefore a code login without the password. With code
 * "12" the first form fails on its minimum of 4, and the same body becomes a password login.
 */
const LoginBody = z.union([
  CodeBody.extend({ refresh: z.boolean().default(false) }),
  EmailBody.extend({ password: z.string().min(1).max(200), refresh: z.boolean().default(false) }),
]);

/**
 * Only `linked` is sure to be there. Code that reads the other fields has to allow for their
 * absence, whatever `linked` says.
 */
export interface CloudAccountView {
  linked: boolean;
  email?: string;
  organization?: { id: string; name: string };
  /** From then on the cloud no longer accepts the link, unless it is renewed. */
  expires_at?: string;
  linked_at?: string;
}

export interface CloudLoginView extends CloudAccountView {
  /** The login made the account. */
  registered?: boolean;
  bonus_credits?: number;
}

/**
 * These numbers are for display. The request schemas don't consult them: a code of 4 to 12
 * characters parses whatever otp_length says, so the stricter rule is applied behind the port, if
 * at all.
 */
export interface SignInConfig {
  password_min: number;
  otp_length: number;
  otp_ttl_seconds: number;
  terms_version: string;
}

/**
 * The type after parsing, so `refresh` is a boolean even where the request left it out. No field
 * names the form: tell the two apart by whether `code` or `password` is present.
 */
export type CloudLogin = z.output<typeof LoginBody>;

export interface CloudAccountPort {
  view(): CloudAccountView;
  signInConfig(): Promise<SignInConfig>;
  sendLink(email: string): Promise<{ expires_at: string; delivered: "email" }>;
  sendCode(email: string): Promise<{ expires_at: string }>;
  logIn(actor: Actor, login: CloudLogin): Promise<CloudLoginView>;
  /** Links nothing. */
  proveAddress(email: string, code: string): Promise<{ email: string }>;
  unlink(): Promise<{ revoked: boolean }>;
}

/**
 * The bare path serves both reading and unlinking, and the others are built on it. Changing it
 * also moves the callback, so whatever writes the address into the mails has to follow.
 */
const path = "/v1/cloud/account";
const humanOnly = "云账号只能由所有者自己关联";

/** `complete` finds the brand by the state alone: whoever opens the mailed link needn't be signed in here. */
export function cloudAccountRoutes(
  portOf: (actor: Actor) => Promise<CloudAccountPort>,
  complete: (token: string, state: string) => Promise<CloudAccountView>,
): Route[] {
  // People may view the account, read the sign-in rules and prove an address. Mailing a link or
  // code, logging in and unlinking are made with forOwners. The callback is built with the plain
  // route function because it must be reachable without a login, so it has to wrap its own answer
  // in ok.
  const { forPeople, forOwners } = orgRouteKinds(portOf, "cloud");
  return [
    forPeople(
      {
        method: "get",
        path,
        operationId: "getCloudAccount",
        summary: "这个品牌关联的 Plenvaro 账号",
        returns: "CloudAccountView",
      },
      ({ port }) => port.view(),
    ),
    forPeople(
      {
        method: "get",
        path: `${path}/sign-in`,
        operationId: "getCloudSignIn",
        summary: "云账号的登录规则：密码长度、验证码位数和有效期",
        returns: "{ password_min, otp_length, otp_ttl_seconds, terms_version }",
      },
      ({ port }) => port.signInConfig(),
    ),
    forOwners(
      {
        method: "post",
        path: `${path}/magic-link`,
        operationId: "mailCloudLink",
        summary: "发一封带关联链接的邮件",
        humanOnly,
        body: EmailBody,
        returns: "{ expires_at, delivered }",
      },
      async ({ port, context }) => port.sendLink((await body(context, EmailBody)).email),
    ),
    route(
      {
        method: "get",
        path: `${path}/callback`,
        operationId: "completeCloudLink",
        summary: "邮件里的关联链接打开的就是这里",
        tag: "cloud",
        auth: "public",
        params: [
          { name: "token", in: "query", required: true, description: "云端给的一次性令牌" },
          { name: "state", in: "query", required: true, description: "发邮件时定下的 state" },
        ],
        humanOnly,
        returns: "CloudAccountView",
      },
      async (context) => {
        // The address carries a one-time token, and the answer tells about an account: neither
        // browser nor proxy may store it.
        context.header("Cache-Control", "no-store");
        // Without this a browser could pass on the address, token and state included, as the
        // referrer of a later request.
        context.header("Referrer-Policy", "no-referrer");
        // A value that is absent reaches `complete` as an empty string, so its two parameters are
        // strings in any case.
        return ok(context, await complete(queryText(context, "token") ?? "", queryText(context, "state") ?? ""));
      },
    ),
    forOwners(
      {
        method: "post",
        path: `${path}/code`,
        operationId: "mailCloudCode",
        summary: "发一个登录验证码到这个邮箱",
        humanOnly,
        body: EmailBody,
        returns: "{ expires_at }",
      },
      async ({ port, context }) => port.sendCode((await body(context, EmailBody)).email),
    ),
    forOwners(
      {
        method: "post",
        path: `${path}/login`,
        operationId: "logInToCloud",
        summary: "用验证码或密码登录并关联；refresh 是给现有的关联续期",
        humanOnly,
        body: LoginBody,
        returns: "CloudAccountView & { registered?, bonus_credits? }",
      },
      async ({ port, actor, context }) => port.logIn(actor, await body(context, LoginBody)),
    ),
    forPeople(
      {
        method: "post",
        path: `${path}/proof`,
        operationId: "proveCloudAddress",
        summary: "用验证码证明这个邮箱是自己的；不关联账号",
        humanOnly,
        body: CodeBody,
        returns: "{ email }",
      },
      async ({ port, context }) => {
        // The same body as for a code login, but without `refresh`, since no link is made or
        // renewed here.
        const { email, code } = await body(context, CodeBody);
        return port.proveAddress(email, code);
      },
    ),
    forOwners(
      {
        method: "delete",
        path,
        operationId: "unlinkCloudAccount",
        summary: "解除关联",
        humanOnly,
        returns: "{ revoked }",
      },
      ({ port }) => port.unlink(),
    ),
  ];
}
