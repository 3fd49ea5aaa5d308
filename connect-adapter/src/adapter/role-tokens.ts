/*
 * Mints and revokes the runtime tokens that an assignment works under, and records them in
 * `AdapterState`. `mint` limits a token to the brand's connections and to the actions its kind may
 * use. `revoke` deletes the recorded tokens at the runtime first and marks them afterwards, so a
 * token must be recorded to be found again.
 */
import type { Clock } from "@plenvaro/core";
import { SHOPIFY_GRAPHQL_ACTION, SHOPIFY_READS } from "../actions/shopify-reads.ts";
import { isConnectAdapterError } from "../port/connect-error.ts";
import type { RuntimeTokenKind } from "../port/connect.ts";
import { type AdapterState, fingerprintOf } from "./adapter-state.ts";
import type { BrandConnections } from "./brand-connections.ts";
import type { Catalogue } from "./catalogue.ts";
import type { AdapterEventSink } from "./events.ts";
import type { RuntimeHttp } from "./runtime-http.ts";

interface RoleTokensOptions {
  http: RuntimeHttp;
  state: AdapterState;
  catalogue: Catalogue;
  connections: BrandConnections;
  clock: Clock;
  eventSink: AdapterEventSink;
  tokenTtlSeconds: number;
}

/** The tokens under which an assignment reaches the brand's connections. The runtime itself holds them to their limits. */
export class RoleTokens {
  private readonly options: RoleTokensOptions;

  constructor(options: RoleTokensOptions) {
    this.options = options;
  }

  /**
   * The limits are a snapshot: a connection that is added later isn't in this token's list, and a
   * new token has to be minted to include it.
   */
  async mint(assignment_id: string, kind: RuntimeTokenKind): Promise<string> {
    const { http, state, clock, connections, tokenTtlSeconds } = this.options;
    const own = await connections.shared();
    const body = {
      name: `${kind}:${assignment_id}`,
      allowedActions: await this.actionsFor(kind, [...new Set(own.map(({ service }) => service))]),
      blockedActions: [],
      allowedProxies: [],
      allowedConnections: own.map(({ id }) => id),
      allowedDocuments: SHOPIFY_READS.map(({ document }) => document),
      expiresInSeconds: tokenTtlSeconds,
    };
    const minted = await http.ask<{ id: string; token: string }>("POST", "/api/runtime-tokens", body);
    const now = clock.now();
    // With a lifetime of 3600 seconds, a token minted at 12:00:00 is recorded as ending at
    // 13:00:00.
    const expires_at = new Date(Date.parse(now) + tokenTtlSeconds * 1000).toISOString();
    // Recorded before it is handed out. The runtime's id is kept because `revoke` deletes by that
    // id, not by the token.
    state.addToken(minted.token, { assignment_id, kind, runtime_token_id: minted.id, expires_at }, now);
    return minted.token;
  }

  /** After a failure nothing is marked, so that a later call tries them all again. */
  async revoke(assignment_id: string): Promise<void> {
    const { http, state, clock, eventSink } = this.options;
    const tokens = state.tokensOf(assignment_id);
    for (const { runtime_token_id } of tokens) {
      const path = `/api/runtime-tokens/${encodeURIComponent(runtime_token_id)}`;
      // A token that the runtime no longer has counts as revoked. This lets a repeated call pass
      // those that an earlier, broken-off one deleted. Other errors end the loop before
      // `markRevoked`.
      await http.request("DELETE", path, { auth: "admin" }).catch((error: unknown) => {
        if (!isConnectAdapterError(error) || error.code !== "not_found") throw error;
      });
    }
    // Also reached when the assignment has no tokens; the event then reports 0.
    state.markRevoked(assignment_id);
    eventSink.emit({
      type: "connect.tokens_revoked",
      at: clock.now(),
      assignment_id,
      payload: { revoked: tokens.length, token_fingerprints: tokens.map(fingerprintOf) },
    });
  }

  /**
   * `role-apply` gets a wildcard such as `shopify.*` for each service, without asking the
   * catalogue. Other kinds get the ids of the actions marked as reads, so an action with another
   * side effect isn't listed for them.
   */
  private async actionsFor(kind: RuntimeTokenKind, services: readonly string[]): Promise<string[]> {
    if (kind === "role-apply") return services.map((service) => `${service}.*`);
    const actions = (await Promise.all(services.map((service) => this.options.catalogue.actions(service)))).flat();
    const reads = actions.filter(({ side_effect }) => side_effect === "read").map(({ id }) => id);
    // The vetted reads are this action with one of the allowed documents.
    return services.includes("shopify") ? [...reads, SHOPIFY_GRAPHQL_ACTION] : reads;
  }
}
