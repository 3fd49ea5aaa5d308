/*
 * Issues, resolves and deletes the bearer tokens kept in the `tokens` table. `mint` hands out the
 * plain token once and stores its digest, and `scopeOf` digests whatever a caller presents and
 * looks for the same digest. Removal goes by the row's id instead, so it doesn't need the token.
 */
import { createHash, randomBytes, randomUUID } from "node:crypto";
import { type MintedToken, RUNTIME_TOKEN_PREFIX, type TokenScope } from "../protocol.ts";
import { RuntimeError } from "../runtime-error.ts";
import type { RuntimeStore } from "./runtime-store.ts";

/** The tokens of `/v1`. Only their digests are kept. */
export class RuntimeTokens {
  private readonly runtime: RuntimeStore;

  constructor(runtime: RuntimeStore) {
    this.runtime = runtime;
  }

  mint(scope: TokenScope): MintedToken {
    const { store } = this.runtime;
    const now = this.runtime.now();
    // Clears out expired rows before adding one. A null `expires_ms` doesn't match in SQL, so
    // tokens without an end stay.
    store.prepare("DELETE FROM tokens WHERE expires_ms <= ?").run(now);
    const id = `tok_${randomUUID()}`;
    const token = RUNTIME_TOKEN_PREFIX + randomBytes(32).toString("base64url");
    const expires_ms = scope.expiresInSeconds === undefined ? null : now + scope.expiresInSeconds * 1000;
    store
      .prepare("INSERT INTO tokens (id, digest, expires_ms, scope) VALUES (?, ?, ?, ?)")
      .run(id, digestOf(token), expires_ms, JSON.stringify(scope));
    return { id, token, ...(expires_ms !== null && { expiresAt: new Date(expires_ms).toISOString() }) };
  }

  /** What the token may do. */
  scopeOf(token: string): TokenScope {
    const row = this.runtime.store
      .prepare<{ scope: string; expires_ms: number | null }>("SELECT scope, expires_ms FROM tokens WHERE digest = ?")
      .get(digestOf(token));
    // Null counts as Infinity, so such a token doesn't expire. A token whose `expires_ms` equals
    // now is already refused, which agrees with the `<=` in `mint`.
    if (!row || (row.expires_ms ?? Infinity) <= this.runtime.now()) {
      throw new RuntimeError("unauthenticated", "这个令牌无效、已过期或已吊销。");
    }
    return JSON.parse(row.scope) as TokenScope;
  }

  remove(id: string): void {
    const { changes } = this.runtime.store.prepare("DELETE FROM tokens WHERE id = ?").run(id);
    if (changes === 0) throw new RuntimeError("not_found", "没有这个令牌。");
  }
}

/** Tokens are long and random, so a plain digest can't be turned back. */
export function digestOf(secret: string): string {
  return createHash("sha256").update(secret).digest("hex");
}
