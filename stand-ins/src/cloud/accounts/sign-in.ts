/*
 * Adds routes to the shared app that trade a mailed token, a mailed code or a password for a
 * session token, and that link workspaces to the account behind a session. Both mail routes file
 * their secret with keep, and both verify routes take it out with redeem before loginOf opens the
 * session. Tokens, sessions and passwords live in maps that belong to one addSignIn call, while
 * accounts and links belong to frame.accounts. Mail goes nowhere: it collects in an array that the
 * caller reads.
 */
import { randomBytes, randomInt } from "node:crypto";
import {
  CLOUD_OTP_LENGTH,
  CLOUD_OTP_TTL_SECONDS,
  CLOUD_PASSWORD_MIN,
  LEGAL_TERMS_VERSION,
} from "@plenvaro/contracts/cloud";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import type { Context } from "hono";
import { z } from "zod";
import { bearerOf, type CloudFrame, jsonBodyOf, Refusal } from "../frame.ts";
import { type CloudAccountIds, digestOf, normalEmail, type WorkspaceLink } from "./accounts.ts";

/**
 * Holds for the mailed link alone; a mailed code takes its lifetime from CLOUD_OTP_TTL_SECONDS.
 */
const MAIL_LINK_LIFE_MS = 30 * MINUTE_MS;
/**
 * Stands in each login answer, so granted, not credits, tells whether this login brought the
 * bonus.
 */
const SIGN_UP_BONUS = 100;

/** What the account service has mailed, with the link or the code in it. */
export interface SentMail {
  to: string;
  url?: string;
  code?: string;
}

interface OneTimeToken {
  email: string;
  expires_at: string;
}

const Email = z.email();
const LinkBody = z.strictObject({ workspace_id: z.string().min(1), label: z.string().min(1).max(200) });

/** Signing in by a mailed link, a mailed code or a password, and the links that a signed-in account makes. */
export function addSignIn(frame: CloudFrame) {
  const { app, accounts } = frame;
  const mails: SentMail[] = [];
  /** By digest. */
  const tokens = new Map<string, OneTimeToken>();
  // Digest of the session token to the normalised email. No expiry is kept: an entry stays until
  // logout.
  const sessions = new Map<string, string>();
  const passwords = new Map<string, string>();

  // Gives the ISO form in UTC. redeem compares such strings directly, which is in order of time
  // only while frame.now() has the same form.
  const inMs = (ms: number): string => new Date(Date.parse(frame.now()) + ms).toISOString();

  // Only the digest is kept, so the caller has to mail the secret itself; it can't be read back
  // from here.
  function keep(secret: string, email: string, lifeMs: number): string {
    const expires_at = inMs(lifeMs);
    tokens.set(digestOf(secret), { email, expires_at });
    return expires_at;
  }

  /** A token works once. */
  function redeem(secret: string): string {
    const key = digestOf(secret);
    const token = tokens.get(key);
    // Deleted before the check, so an expired token is gone too, and a second try fails just like
    // an unknown one. A token whose expires_at equals the present moment counts as expired.
    tokens.delete(key);
    if (!token || token.expires_at <= frame.now()) {
      throw new Refusal(401, "unauthenticated", "验证码不对，或者已经过期。", { reason: "invalid_code" });
    }
    return token.email;
  }

  function loginOf(email: string) {
    // Has to be asked before ensureAccount: afterwards the email has an account, and registered
    // would come out false for newcomers as well.
    const registered = !accounts.hasAccount(email);
    const { org_id } = accounts.ensureAccount(email);
    // 18 random bytes make 24 base64url characters without padding, so the whole token has 27.
    const session_token = `cs_${randomBytes(18).toString("base64url")}`;
    sessions.set(digestOf(session_token), email);
    return {
      session_token,
      account: { email },
      organization: { id: org_id, name: email },
      registered,
      bonus: { granted: registered, credits: SIGN_UP_BONUS },
    };
  }

  function accountOfSession(c: Context): CloudAccountIds {
    // A missing bearer and an unknown one end in the same 401.
    const email = sessions.get(digestOf(bearerOf(c.req.header("authorization")) ?? ""));
    if (email === undefined) throw new Refusal(401, "unauthenticated", "登录已经失效");
    return accounts.ensureAccount(email);
  }

  function issue(by: CloudAccountIds, workspace_id: string) {
    const linked = accounts.activeLinkOfWorkspace(workspace_id);
    // Only a link to another organization is a conflict. A workspace that is linked to the
    // caller's own organization passes and is issued a token again.
    if (linked && linked.cloud_org_id !== by.org_id) {
      throw new Refusal(409, "conflict", "这个工作区已经关联了别的账号。", { reason: "workspace_already_linked" });
    }
    const issued = accounts.issue({ workspace_id, cloud_org_id: by.org_id, created_by: by.account_id });
    return { token: issued.token, link: accounts.linkView(issued.link) };
  }

  app.get("/v1/cloud/auth/config", (c) =>
    c.json({
      password_min: CLOUD_PASSWORD_MIN,
      otp_length: CLOUD_OTP_LENGTH,
      otp_ttl_seconds: CLOUD_OTP_TTL_SECONDS,
      terms_version: LEGAL_TERMS_VERSION,
    }),
  );
  app.post("/v1/cloud/auth/magic-link", async (c) => {
    const asked = await jsonBodyOf(
      c,
      z.strictObject({ email: Email, callback_url: z.url(), state: z.string().regex(/^[\da-f]{32}$/) }),
    );
    const token = randomBytes(18).toString("base64url");
    const expires_at = keep(token, normalEmail(asked.email), MAIL_LINK_LIFE_MS);
    // set replaces a token or state that the callback already carries and keeps its other
    // parameters: "?a=1" becomes "?a=1&token=…&state=…".
    const url = new URL(asked.callback_url);
    url.searchParams.set("token", token);
    url.searchParams.set("state", asked.state);
    // Addressed as the person typed it, although the token is filed under the normalised email.
    // The mail with a code goes to the normalised one.
    mails.push({ to: asked.email, url: url.href });
    return c.json({ expires_at });
  });
  app.post("/v1/cloud/auth/verify", async (c) =>
    c.json(loginOf(redeem((await jsonBodyOf(c, z.strictObject({ token: z.string() }))).token))),
  );
  app.post("/v1/cloud/auth/otp", async (c) => {
    const email = normalEmail((await jsonBodyOf(c, z.strictObject({ email: Email }))).email);
    // The upper bound is exclusive and the padding keeps leading zeros: with a length of 6, the
    // number 42 becomes "000042".
    const code = String(randomInt(10 ** CLOUD_OTP_LENGTH)).padStart(CLOUD_OTP_LENGTH, "0");
    // Short codes can coincide, so the email is part of the secret: the same code for two people
    // gives two digests. The verify route must build the string in the same way.
    const expires_at = keep(`${email} ${code}`, email, CLOUD_OTP_TTL_SECONDS * 1000);
    mails.push({ to: email, code });
    return c.json({ expires_at });
  });
  app.post("/v1/cloud/auth/otp/verify", async (c) => {
    // The email is any string here, so a malformed one fails in redeem with the 401 of a wrong
    // code.
    const { email, code } = await jsonBodyOf(c, z.strictObject({ email: z.string(), code: z.string() }));
    return c.json(loginOf(redeem(`${normalEmail(email)} ${code}`)));
  });
  app.post("/v1/cloud/auth/password", async (c) => {
    const asked = await jsonBodyOf(c, z.strictObject({ email: z.string(), password: z.string() }));
    const email = normalEmail(asked.email);
    // An email without a password yields undefined, which equals no digest, so it gets the same
    // answer as a wrong password.
    if (passwords.get(email) !== digestOf(asked.password)) {
      throw new Refusal(401, "unauthenticated", "邮箱或密码不对。", { reason: "invalid_password" });
    }
    return c.json(loginOf(email));
  });
  app.post("/v1/cloud/auth/logout", (c) => {
    // Called for its 401: without an open session there is nothing to log out of.
    accountOfSession(c);
    sessions.delete(digestOf(bearerOf(c.req.header("authorization")) ?? ""));
    return c.body(null, 204);
  });

  app.post("/v1/cloud/links", async (c) => {
    // The session is checked before the body is read, so a caller without one gets 401 whatever
    // was sent.
    const by = accountOfSession(c);
    return c.json(issue(by, (await jsonBodyOf(c, LinkBody)).workspace_id), 201);
  });
  app.post("/v1/cloud/links/sibling", async (c) => {
    // Makes the same link as the route above, but for the organization of the calling principal
    // instead of a session.
    const by = frame.principalOf(c);
    return c.json(issue(by, (await jsonBodyOf(c, LinkBody)).workspace_id), 201);
  });
  app.delete("/v1/cloud/links/current", (c) => {
    accounts.revoke(frame.principalOf(c).link_id);
    return c.body(null, 204);
  });

  return {
    /** Oldest first. */
    mails,
    /** How many logins are open. */
    openSessions: () => sessions.size,
    setPassword(email: string, password: string): void {
      accounts.ensureAccount(email);
      // Filed under the normalised email, because the password route looks it up that way.
      passwords.set(normalEmail(email), digestOf(password));
    },
    linkOf: (workspace_id: string): WorkspaceLink | undefined => accounts.activeLinkOfWorkspace(workspace_id),
  };
}
