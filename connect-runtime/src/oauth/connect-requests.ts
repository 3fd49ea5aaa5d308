/*
 * Keeps each attempt to connect a service in the connect_requests table, from its start to its
 * outcome. A request begins as initiated, is found again by the digest of its state when the
 * person comes back, and ends as connected or failed. Id, expiry and digest are plain columns that
 * SQL can search, while the rest is sealed. Being expired is never stored but worked out from the
 * clock.
 */
import { randomUUID } from "node:crypto";
import type { ConnectInput, ConnectRequestView, ErrorCode } from "../protocol.ts";
import { RuntimeError } from "../runtime-error.ts";
import type { RuntimeStore } from "../store/runtime-store.ts";
import { digestOf } from "../store/runtime-tokens.ts";

/** How long a person may take on the provider's page. */
const WINDOW_MS = 10 * 60_000;
/** Its outcome can still be asked for. */
const KEPT_MS = 24 * 60 * 60_000;

/** Proves that the answer belongs to this request. */
export interface Challenge {
  state: string;
  verifier: string;
  redirectUri: string;
}

interface Stored extends ConnectInput {
  status: Exclude<ConnectRequestView["status"], "expired">;
  authorizationUrl?: string;
  challenge?: Challenge;
  /** The connection that had the name when it began. Another one has come since, and isn't to be replaced. */
  replaces?: string;
  connectionId?: string;
  errorCode?: ErrorCode;
}

export interface ConnectRequest extends Stored {
  id: string;
  expiresMs: number;
}

interface Row {
  id: string;
  expires_ms: number;
  sealed: string;
}

/** On the disk, so that an authorization survives a restart. */
export class ConnectRequests {
  private readonly runtime: RuntimeStore;

  constructor(runtime: RuntimeStore) {
    this.runtime = runtime;
  }

  begin(
    input: ConnectInput,
    page?: { challenge: Challenge; authorizationUrl: string; replaces?: string },
  ): ConnectRequest {
    const { store } = this.runtime;
    const now = this.runtime.now();
    // Old rows go only when a new request begins. One begun at 12:00 expires at 12:10 and can be
    // deleted after 12:10 the next day.
    store.prepare("DELETE FROM connect_requests WHERE expires_ms < ?").run(now - KEPT_MS);
    const id = `creq_${randomUUID()}`;
    const expiresMs = now + WINDOW_MS;
    const stored: Stored = { ...input, ...page, status: "initiated" };
    // Without a page there is no state, so the digest is null and redeem can't find the row: in
    // SQL, null equals nothing.
    store
      .prepare("INSERT INTO connect_requests (id, state_digest, expires_ms, sealed) VALUES (?, ?, ?, ?)")
      .run(id, page ? digestOf(page.challenge.state) : null, expiresMs, this.runtime.seal(placeOf(id), stored));
    return { ...stored, id, expiresMs };
  }

  get(id: string): ConnectRequest {
    const row = this.runtime.store.prepare<Row>("SELECT * FROM connect_requests WHERE id = ?").get(id);
    if (!row) throw new RuntimeError("not_found", "没有这次连接请求。");
    return this.requestOf(row);
  }

  /** The request that the state belongs to. A state is good once. */
  redeem(state: string): { request: ConnectRequest; challenge: Challenge } {
    const { store } = this.runtime;
    const row = store.prepare<Row>("SELECT * FROM connect_requests WHERE state_digest = ?").get(digestOf(state));
    const request = row && this.requestOf(row);
    if (!request?.challenge) {
      throw new RuntimeError("invalid_oauth_state", "这次授权对不上号，或者已经用过了。回工作台重新连接。");
    }
    // Used up before the expiry is checked, so a late state is spent too, and a second try fails
    // as invalid_oauth_state.
    store.prepare("UPDATE connect_requests SET state_digest = NULL WHERE id = ?").run(request.id);
    if (this.isExpired(request)) throw new RuntimeError("request_expired", "这次授权已经过期。回工作台重新连接。");
    return { request, challenge: request.challenge };
  }

  finish(id: string, outcome: { connectionId: string } | { errorCode: ErrorCode }): void {
    const { service, connectionName } = this.get(id);
    const status = "connectionId" in outcome ? "connected" : "failed";
    // Built anew rather than spread from the old record, so the verifier, state and authorization
    // address are dropped once the outcome is known. The expiry column stays as begin set it.
    const stored: Stored = { service, connectionName, status, ...outcome };
    this.runtime.store
      .prepare("UPDATE connect_requests SET sealed = ? WHERE id = ?")
      .run(this.runtime.seal(placeOf(id), stored), id);
  }

  /**
   * A request with an outcome no longer expires. The window is already over at the exact
   * millisecond of expiresMs.
   */
  isExpired({ status, expiresMs }: ConnectRequest): boolean {
    return status === "initiated" && expiresMs <= this.runtime.now();
  }

  private requestOf({ id, expires_ms, sealed }: Row): ConnectRequest {
    return { ...this.runtime.open<Stored>(placeOf(id), sealed), id, expiresMs: expires_ms };
  }
}

/**
 * Sealing and opening have to name the same place, so both take it from here.
 */
function placeOf(id: string): string {
  return `connect_requests/${id}`;
}
