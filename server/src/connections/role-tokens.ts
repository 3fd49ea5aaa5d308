import {
  type Connect,
  ConnectAdapterError,
  isConnectAdapterError,
  type RuntimeTokenKind,
} from "@plenvaro/connect-adapter";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import type { Brand } from "../assembly/brand.ts";

/** Well below the time that a token lasts. */
const REUSED_FOR_MS = 40 * MINUTE_MS;

/** Tokens of the runtime by assignment, each used until it is old or the brand's connections have changed. */
export class RoleTokenCache {
  private readonly connect: Connect;
  private readonly brand: Brand;
  private readonly minted = new Map<string, { token: Promise<string>; untilMs: number }>();

  constructor(connect: Connect, brand: Brand) {
    this.connect = connect;
    this.brand = brand;
  }

  async tokenFor(assignment_id: string, kind: RuntimeTokenKind): Promise<string> {
    this.assertStands(assignment_id);
    const key = `${kind}:${assignment_id}`;
    const nowMs = Date.parse(this.brand.clock.now());
    const known = this.minted.get(key);
    if (known && nowMs < known.untilMs) return known.token;
    const token = this.mint(assignment_id, kind);
    this.minted.set(key, { token, untilMs: nowMs + REUSED_FOR_MS });
    token.catch(() => this.minted.delete(key));
    return token;
  }

  private async mint(assignment_id: string, kind: RuntimeTokenKind): Promise<string> {
    const token = await this.connect.mintToken(assignment_id, kind);
    try {
      this.assertStands(assignment_id);
    } catch (error) {
      // Its revocation came before there was a token to take away.
      await this.connect.revokeTokens(assignment_id);
      throw error;
    }
    return token;
  }

  private assertStands(assignment_id: string): void {
    // The server's own reads have ids that are no assignment's.
    if (this.brand.server.roles.assignments.get(assignment_id)?.revoked_at === undefined) return;
    throw new ConnectAdapterError("forbidden", "这个岗位已经撤掉了，用不了品牌的连接");
  }

  /** Calls with a token, and once more with a new one when the runtime no longer takes the first. */
  async withToken<Result>(
    assignment_id: string,
    kind: RuntimeTokenKind,
    call: (token: string) => Promise<Result>,
  ): Promise<Result> {
    try {
      return await call(await this.tokenFor(assignment_id, kind));
    } catch (error) {
      if (!isStale(error)) throw error;
      this.forget();
      return call(await this.tokenFor(assignment_id, kind));
    }
  }

  /** After a change of the connections, which a token names. */
  forget(): void {
    this.minted.clear();
  }

  /** Asks nothing of the runtime for an assignment that never had a token. */
  async revokeAny(assignment_id: string): Promise<void> {
    if (this.connect.assignmentsWithTokens().includes(assignment_id)) await this.revoke(assignment_id);
  }

  async revoke(assignment_id: string): Promise<void> {
    for (const kind of ["role-read", "role-apply"]) this.minted.delete(`${kind}:${assignment_id}`);
    await this.connect.revokeTokens(assignment_id);
  }
}

/** The token itself was refused, and not the connection's credentials: nothing was carried out. */
function isStale(error: unknown): boolean {
  return isConnectAdapterError(error) && error.details?.runtime_error_code === "unauthenticated";
}
