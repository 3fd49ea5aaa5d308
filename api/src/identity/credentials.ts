/*
 * Issues, checks and revokes tokens, and exchanges one-time login links for sessions. The tables
 * hold only hashes, so each lookup hashes the token it is given and searches for that. A login
 * starts with `issueLogin`, whose token `verifyLogin` uses up before it issues a session through
 * the same `issue` that serves the other kinds. Login links and tokens live in separate tables, so
 * neither is accepted in the other's place.
 */
import type { Clock, Store } from "@plenvaro/core";
import { ApiError } from "../gateway/api-error.ts";
import type { People } from "./people.ts";
import type { Person, Principal, TokenInfo, TokenKind } from "./records.ts";
import { expiryAfter, hasExpired, hashOfToken, newToken } from "./secrets.ts";
import type { Workspaces } from "./workspaces.ts";

export const DEFAULT_LOGIN_TTL = 15 * 60 * 1000;
export const DEFAULT_SESSION_TTL = 12 * 60 * 60 * 1000;

/**
 * A record over `TokenKind`, so a new kind doesn't compile until it has a prefix here.
 */
const PREFIXES: Record<TokenKind, string> = { session: "sess", api_key: "key", runtime: "rt", internal: "int" };

export interface Lifetimes {
  loginTtlMs?: number;
  sessionTtlMs?: number;
}

export interface IssuedToken extends Principal {
  token: string;
  expires_at?: string;
}

export interface NewSession {
  person: Person;
  workspace_id: string;
  session_token: string;
}

/** A plain token exists only in the answer that issues it. Where one is taken, "Bearer " may stand before it. */
export interface Credentials {
  /** Without a lifetime the token never expires. */
  issue(kind: TokenKind, person_id: string, workspace_id: string, ttlMs?: number): IssuedToken;
  /** Nothing for a token that is unknown, revoked or expired. */
  authenticate(credential: string): Principal | undefined;
  /** Also for a token that is revoked or expired. */
  tokenInfo(credential: string): TokenInfo | undefined;
  /**
   * Marks the token and keeps its row, so `tokenInfo` can still describe it. An unknown token
   * changes nothing.
   */
  revoke(credential: string): void;
  /** A one-time login link. Its token is no credential: `verifyLogin` exchanges it for one. */
  issueLogin(email: string): { token: string; expires_at: string };
  /** A session in the person's first workspace; nothing for a link that is unknown, used or expired. */
  verifyLogin(token: string, options?: Pick<Lifetimes, "sessionTtlMs">): NewSession | undefined;
}

/**
 * SQLite has no boolean type: `revoked` is 0 or 1, and a null `expires_at` means that the token
 * never expires.
 */
type TokenRow = Principal & { expires_at: string | null; revoked: number };

export function createCredentials(
  store: Store,
  clock: Clock,
  directory: People & Workspaces,
  { loginTtlMs = DEFAULT_LOGIN_TTL, sessionTtlMs = DEFAULT_SESSION_TTL }: Lifetimes,
): Credentials {
  const byHash = store.prepare<TokenRow>(
    "SELECT kind, person_id, workspace_id, expires_at, revoked FROM tokens WHERE hash = ?",
  );

  const credentials: Credentials = {
    // Person and workspace are looked up before anything is written. The plain token is in the
    // returned object only; the row gets its hash.
    issue(kind, person_id, workspace_id, ttlMs) {
      directory.requirePerson(person_id);
      directory.requireWorkspace(workspace_id);
      const token = newToken(PREFIXES[kind]);
      // Only a missing lifetime means "never". A lifetime of 0 still goes through `expiryAfter`.
      const expires_at = ttlMs === undefined ? null : expiryAfter(clock, ttlMs);
      store
        .prepare(
          "INSERT INTO tokens (hash, kind, person_id, workspace_id, expires_at, revoked) VALUES (?, ?, ?, ?, ?, 0)",
        )
        .run(hashOfToken(token), kind, person_id, workspace_id, expires_at);
      // Without an expiry the property is left out altogether, since the type allows it to be
      // absent but not null.
      return { token, kind, person_id, workspace_id, ...(expires_at !== null && { expires_at }) };
    },

    authenticate(credential) {
      const row = byHash.get(hashOfToken(bearerToken(credential)));
      // The three refusals look the same to the caller; `tokenInfo` is there to tell them apart.
      if (!row || row.revoked || (row.expires_at !== null && hasExpired(clock, row.expires_at))) return undefined;
      return { person_id: row.person_id, workspace_id: row.workspace_id, kind: row.kind };
    },

    tokenInfo(credential) {
      const row = byHash.get(hashOfToken(bearerToken(credential)));
      if (!row) return undefined;
      // Takes the two columns that need converting out of the row: a null expiry is dropped, and 0
      // or 1 becomes a boolean.
      const { expires_at, revoked, ...principal } = row;
      return { ...principal, ...(expires_at !== null && { expires_at }), revoked: revoked === 1 };
    },

    revoke(credential) {
      store.prepare("UPDATE tokens SET revoked = 1 WHERE hash = ?").run(hashOfToken(bearerToken(credential)));
    },

    issueLogin(email) {
      const person = directory.personByEmail(email);
      if (!person) throw new ApiError("not_found", "未知邮箱");
      const login = { token: newToken("ml"), expires_at: expiryAfter(clock, loginTtlMs) };
      // Each new link also clears out the expired ones. `verifyLogin` would refuse those anyway,
      // so this only keeps the table small.
      store.transaction(() => {
        store.prepare("DELETE FROM logins WHERE expires_at <= ?").run(clock.now());
        store
          .prepare("INSERT INTO logins (hash, person_id, expires_at, used) VALUES (?, ?, ?, 0)")
          .run(hashOfToken(login.token), person.id, login.expires_at);
      });
      return login;
    },

    verifyLogin(token, options) {
      // Checking the link and using it up is one statement, so of two calls with the same token
      // only one gets a row back. Times are compared as text, so `expiryAfter` and the clock must
      // write the same sortable format. A link is refused from the very moment of its expiry.
      const login = store
        .prepare<{ person_id: string }>(
          "UPDATE logins SET used = 1 WHERE hash = ? AND used = 0 AND expires_at > ? RETURNING person_id",
        )
        .get(hashOfToken(token), clock.now());
      const person = login && directory.getPerson(login.person_id);
      if (!person) return undefined;
      // The first workspace in the directory's order is taken; the caller has no say in it.
      const [workspace] = directory.workspacesOf(person.id);
      if (!workspace) throw new ApiError("not_found", "该人还没有工作区");
      // A lifetime passed for this call goes before the one that the service was created with.
      const session = credentials.issue("session", person.id, workspace.id, options?.sessionTtlMs ?? sessionTtlMs);
      return { person, workspace_id: workspace.id, session_token: session.token };
    },
  };
  return credentials;
}

/**
 * Takes the token with or without the scheme: "Bearer abc " and "abc" both give "abc". Only the
 * exact spelling "Bearer " at the start is removed.
 */
export function bearerToken(credential: string): string {
  return credential.replace(/^Bearer /, "").trim();
}
