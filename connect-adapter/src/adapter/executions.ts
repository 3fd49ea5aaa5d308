/*
 * Carries out one catalogue action on one of the brand's connections and turns failures into
 * `ConnectAdapterError`. `execute` looks the action up, `carryOut` resolves the connection and
 * picks the route: vetted read, plain read or write. Failures on that path are reported once to
 * the event sink and then thrown. Proxy calls are refused before the catalogue is asked, with an
 * event of their own.
 */
import { randomUUID } from "node:crypto";
import type { Clock } from "@plenvaro/core";
import { shopifyReadSpec } from "../actions/shopify-reads.ts";
import { canStageAction } from "../actions/shopify-writes.ts";
import { runVettedRead } from "../actions/vetted-read.ts";
import type { RuntimeActionClient } from "../client/action-client.ts";
import { ConnectorError, leavesOutcomeOpen } from "../client/connector-error.ts";
import { ConnectAdapterError, isConnectAdapterError } from "../port/connect-error.ts";
import type { ActionMeta, ExecuteOptions } from "../port/connect.ts";
import { type AdapterState, fingerprintOf } from "./adapter-state.ts";
import type { BrandConnections } from "./brand-connections.ts";
import type { Catalogue } from "./catalogue.ts";
import type { AdapterEventSink } from "./events.ts";
import { toAdapterError } from "./map-error.ts";

interface ExecutionsOptions {
  catalogue: Catalogue;
  connections: BrandConnections;
  state: AdapterState;
  clock: Clock;
  eventSink: AdapterEventSink;
  /** With a runtime token. */
  clientFor(this: void, token: string): RuntimeActionClient;
}

/** Runs the catalogue's actions on the brand's connections, each under the token of whoever asks. */
export class Executions {
  private readonly options: ExecutionsOptions;

  constructor(options: ExecutionsOptions) {
    this.options = options;
  }

  async execute(id: string, input: Record<string, unknown>, options: ExecuteOptions): Promise<{ data: unknown }> {
    // The limit of 2 drops what follows the second dot: `shopify.orders.list` gives `shopify` and
    // `orders`. The refusal stands outside the `try`, so it isn't also reported as a failed
    // execution.
    const [service = "", name] = id.split(".", 2);
    if (name === "proxy") return this.refuseProxy(service, options.token);
    try {
      return { data: await this.carryOut(await this.options.catalogue.actionMeta(id), input, options) };
    } catch (error) {
      throw this.failed(id, options.token, toAdapterError(error));
    }
  }

  /** What isn't in the catalogue isn't asked of a provider. */
  refuseProxy(service: string, token: string): never {
    const { state, eventSink, clock } = this.options;
    const known = state.findToken(token);
    // Events carry a fingerprint, not the token itself. A token that the state doesn't know is
    // reported with the kind `unknown` and no fingerprint.
    const whose = known && { token_fingerprint: fingerprintOf(known) };
    const payload = { service, token_kind: known?.kind ?? "unknown", ...whose };
    eventSink.emit({ type: "connect.proxy_denied", at: clock.now(), payload });
    const message =
      known?.kind === "role-read"
        ? "role-read token 禁 proxy（allowed_proxies 为空）"
        : "connect-adapter v1 不开放 provider proxy，只允许目录内 Action";
    throw new ConnectAdapterError("forbidden", message, { service });
  }

  private async carryOut(meta: ActionMeta, input: Record<string, unknown>, options: ExecuteOptions): Promise<unknown> {
    // Without a key from the caller, each call gets a fresh one. A caller that repeats a write and
    // wants it seen as the same write must pass the same key.
    const { token, connection, timeoutMs, signal, idempotency_key: idempotencyKey = randomUUID() } = options;
    const { id, service } = await this.options.connections.resolveConnection(meta.service, connection);
    // The resolved connection can belong to another service, so this is checked before any client
    // is made.
    if (service !== meta.service) {
      const details = { service: meta.service, connection };
      throw new ConnectAdapterError("not_found", `连接不存在：${connection}`, details);
    }
    const client = this.options.clientFor(token);
    const call = { connectionName: id, timeoutMs, signal };
    const read = shopifyReadSpec(meta.id);
    // A vetted read returns here, before the staging check and the write path, and only its `data`
    // is passed on.
    if (read) return (await runVettedRead(client, read, input, id, { timeoutMs, signal })).data;
    if (meta.side_effect === "read") return client.execute(meta.id, input, call);

    // Only Shopify writes are asked about staging; writes of other services pass this step.
    const staging = service === "shopify" ? canStageAction(meta.id) : { ok: true as const };
    if (!staging.ok) throw new ConnectAdapterError("forbidden", staging.reason, { action: meta.id });
    try {
      // The `await` keeps a rejection inside this `try`, where `withOutcome` can still mark it.
      return await client.execute(meta.id, input, { ...call, idempotencyKey });
    } catch (error) {
      throw withOutcome(error);
    }
  }

  /**
   * Returns the error instead of throwing it, so that `execute` throws after the event is out.
   */
  private failed(action_id: string, token: string, error: ConnectAdapterError): ConnectAdapterError {
    const { state, eventSink, clock } = this.options;
    const known = state.findToken(token);
    const runtime_error_code = error.details?.runtime_error_code;
    const payload = {
      action_id,
      code: error.code,
      ...(known && { token_fingerprint: fingerprintOf(known) }),
      ...(typeof runtime_error_code === "string" && { runtime_error_code }),
    };
    eventSink.emit({ type: "connect.execute_failed", at: clock.now(), payload });
    return error;
  }
}

/** Says of a write that failed whether it may have happened all the same. */
function withOutcome(thrown: unknown): ConnectAdapterError {
  const error = toAdapterError(thrown);
  const isOpen = thrown instanceof ConnectorError ? leavesOutcomeOpen(thrown) : !isConnectAdapterError(thrown);
  return isOpen ? new ConnectAdapterError(error.code, error.message, { ...error.details, outcome: "unknown" }) : error;
}
