/*
 * Issues tokens for assignments and decides whether a token may run an action. `mint` stores a
 * record under the token, `assertMayRun` judges by that record, and `revoke` deletes it. Expiry is
 * worked out against the given clock at each check, so expired records stay in the map until their
 * assignment is revoked.
 */
import { ConnectAdapterError, type RuntimeTokenKind } from "@plenvaro/connect-adapter";
import type { Clock } from "@plenvaro/core";
import type { StandInAction } from "./world/action.ts";

interface RoleToken {
  assignment_id: string;
  kind: RuntimeTokenKind;
  expires_ms: number;
}

interface RoleTokensOptions {
  clock: Clock;
  ttlSeconds: number;
  newToken(this: void): string;
}

/** The tokens under which assignments run actions. */
export class RoleTokens {
  private readonly options: RoleTokensOptions;
  private readonly tokens = new Map<string, RoleToken>();

  constructor(options: RoleTokensOptions) {
    this.options = options;
  }

  mint(assignment_id: string, kind: RuntimeTokenKind): string {
    const { newToken, ttlSeconds } = this.options;
    const token = newToken();
    // A `ttlSeconds` of 60 puts the expiry 60,000 ms ahead. Earlier tokens of the assignment are
    // left as they are, so it can hold several at once.
    this.tokens.set(token, { assignment_id, kind, expires_ms: this.nowMs() + ttlSeconds * 1000 });
    return token;
  }

  revoke(assignment_id: string): void {
    // A Map may lose entries while it is being iterated, so all tokens of the assignment go in one
    // pass.
    for (const [token, record] of this.tokens) if (record.assignment_id === assignment_id) this.tokens.delete(token);
  }

  assignments(): string[] {
    const live = [...this.tokens.values()].filter(({ expires_ms }) => this.nowMs() < expires_ms);
    // An assignment with two live tokens is listed once.
    return [...new Set(live.map(({ assignment_id }) => assignment_id))];
  }

  kindOf(token: string): RuntimeTokenKind | undefined {
    // Expiry is not looked at, so an expired token still gives its kind.
    return this.tokens.get(token)?.kind;
  }

  /** Fails as the connector runtime does, so that callers know when a new token helps. */
  assertMayRun(token: string, { id, category }: StandInAction): void {
    const known = this.tokens.get(token);
    // At the exact millisecond of expiry the token is already refused, which agrees with the
    // strict `<` in `assignments`.
    if (!known || known.expires_ms <= this.nowMs()) {
      const details = { runtime_error_code: "unauthenticated" };
      throw new ConnectAdapterError("unauthenticated", "这个令牌无效、已过期或已吊销。", details);
    }
    if (known.kind === "role-read" && category === "write_external") {
      const details = { runtime_error_code: "action_not_allowed" };
      throw new ConnectAdapterError("forbidden", `这个令牌不能执行 ${id}。`, details);
    }
  }

  private nowMs(): number {
    return Date.parse(this.options.clock.now());
  }
}
