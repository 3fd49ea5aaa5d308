import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import type { Transport } from "@modelcontextprotocol/sdk/shared/transport.js";
import {
  type ClientRequest,
  ErrorCode,
  McpError,
  type Result,
  ResultSchema,
  ToolListChangedNotificationSchema,
} from "@modelcontextprotocol/sdk/types.js";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import type { ClientConfig } from "./config.ts";
import { McpLocalError, withDeadline } from "./errors.ts";
import { HttpTransport } from "./http-transport.ts";
import type { ServerSite } from "./server-site.ts";
import type { ClosureResult } from "./status.ts";
import { StdioTransport } from "./stdio-transport.ts";

const MAX_FAREWELL_MS = 1000;

/** One client over one transport, for one attempt to connect. Once it has ended, it is never used again. */
export class Generation {
  /** When its tools were first on offer. */
  servingSince: number | undefined;
  private readonly site: ServerSite;
  private readonly config: ClientConfig;
  private readonly client = new Client({ name: "kiv", version: "0.1.0" });
  private readonly ending = new AbortController();
  private transport: StdioTransport | HttpTransport | undefined;
  private isPinging = false;

  /** `config` has its credentials in it. */
  constructor(site: ServerSite, config: ClientConfig) {
    this.site = site;
    this.config = config;
  }

  /** Fires when the connection is lost or closed, and says why. */
  get signal(): AbortSignal {
    return this.ending.signal;
  }

  get instructions(): string {
    return this.client.getInstructions() ?? "";
  }

  offers(capability: "tools" | "resources"): boolean {
    return this.client.getServerCapabilities()?.[capability] !== undefined;
  }

  onToolsChanged(listener: () => void): void {
    this.client.setNotificationHandler(ToolListChangedNotificationSchema, listener);
  }

  async connect(): Promise<void> {
    const { site, config, client } = this;
    const isStdio = config.transport === "stdio";
    this.transport = isStdio
      ? new StdioTransport(site, config, (reason) => this.end(reason))
      : new HttpTransport(config);
    // The library's own class doesn't fit its interface under exact optional properties.
    await waitFor(client.connect(this.transport as Transport, { timeout: config.startupTimeoutMs }), this.signal);
    if (!isStdio) client.onerror = () => void this.checkAlive();
  }

  /** Sends a request once. When the connection is lost meanwhile, it fails with the reason. */
  async request(request: ClientRequest, signal?: AbortSignal): Promise<Result> {
    signal?.throwIfAborted();
    // The library never lets go of a signal, and would cancel requests that were answered long ago.
    const own = new AbortController();
    const cancel = (): void => own.abort(signal?.reason);
    signal?.addEventListener("abort", cancel);
    try {
      return await this.client.request(request, ResultSchema, {
        signal: own.signal,
        timeout: this.config.toolCallTimeoutMs,
      });
    } catch (error) {
      throw this.signal.aborted ? this.signal.reason : error;
    } finally {
      signal?.removeEventListener("abort", cancel);
    }
  }

  /** The tools as the server describes them, unchecked. */
  async listTools(maxPages: number): Promise<{ tools: unknown[]; complete: boolean }> {
    let tools: unknown[] = [];
    if (!this.offers("tools")) return { tools, complete: true };
    let params = {};
    for (let page = 0; page < maxPages; page += 1) {
      const answer = await this.request({ method: "tools/list", params });
      if (!Array.isArray(answer.tools)) throw new McpLocalError("the server's list of tools is no list");
      tools = tools.concat(answer.tools);
      if (!answer.nextCursor) return { tools, complete: true };
      params = { cursor: answer.nextCursor };
    }
    return { tools, complete: false };
  }

  async close(): Promise<ClosureResult> {
    const { transport, config } = this;
    if (transport instanceof HttpTransport && !this.signal.aborted) {
      const farewellMs = Math.min(config.closeTimeoutMs / 2, MAX_FAREWELL_MS);
      // A server that doesn't hear of the end lets the session expire.
      await withDeadline(transport.terminateSession(), farewellMs, "no answer").catch(() => {});
    }
    this.end(new McpLocalError("the connection was closed"));
    try {
      if (transport instanceof StdioTransport) {
        await withDeadline(transport.whenEnded(), config.closeTimeoutMs, "the server's processes did not end");
      }
      return { closeConfirmed: true };
    } catch (error) {
      return { closeConfirmed: false, cleanupError: this.site.diagnose(error) };
    }
  }

  /** Closing the transport fails every request that is under way. */
  private end(reason: unknown): void {
    if (this.signal.aborted) return;
    this.ending.abort(reason);
    void this.transport?.close();
  }

  /** HTTP has no connection whose end could be seen: after an error, a ping tells whether the session is still there. */
  private async checkAlive(): Promise<void> {
    if (this.isPinging || this.signal.aborted) return;
    this.isPinging = true;
    try {
      await this.request({ method: "ping" });
    } catch (error) {
      const hasAnswered = error instanceof McpError && error.code === Number(ErrorCode.MethodNotFound);
      if (!hasAnswered) this.end(error);
    } finally {
      this.isPinging = false;
    }
  }
}
