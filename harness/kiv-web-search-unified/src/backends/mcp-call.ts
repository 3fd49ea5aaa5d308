/*
 * Runs one tool call on a remote MCP server, from handshake to goodbye. An exchange opens a
 * session, initializes it, calls the tool and hands the text of the result to the backend's
 * reader. All messages of a session share one header object, which grows as the server answers, so
 * initialize() has to come before the tool call.
 */
import { deadline } from "@quorvane-ai/kiv-util-timeout";
import { isRecord, type JsonObject } from "@quorvane-ai/kiv-util-values";
import { WebError } from "@quorvane-ai/kiv-web";
import {
  callService,
  maskSecrets,
  recordsIn,
  secretsInAddress,
  type ServiceAnswer,
  textOf,
} from "@quorvane-ai/kiv-web/wire";
import manifest from "../../package.json" with { type: "json" };
import { bearer, type Exchange, type Hits, type Search } from "./backend.ts";
import { readEnvelope } from "./mcp-envelope.ts";

export const CLIENT_NAME = "kiv";

/**
 * Offered in the handshake, and used for the header too when the server's answer names no version.
 */
const PROTOCOL_VERSION = "2025-06-18";
const GOODBYE_MS = 2000;

interface ToolCall {
  readonly backendId: string;
  readonly toolName: string;
  readonly args: JsonObject;
  /** Reads the text of the result's first content item. */
  readonly read: (text: string) => Hits["sources"];
}

/** One call of a remote MCP tool, in a session of its own. */
export function mcpExchange(search: Search, { backendId, toolName, args, read }: ToolCall): Exchange {
  return {
    request: { endpoint: search.endpoint, toolName, body: args },
    async run(signal) {
      // The session is disposed of on every way out of this block, also when a request or the
      // reader throws.
      await using session = new McpSession(search, signal);
      await session.initialize();
      const result = await session.request("tools/call", { name: toolName, arguments: args });
      // A tool that fails still answers with a result, so request() returns normally and isError
      // has to be checked here.
      const text = textOf(recordsIn(result, "content")[0]?.text);
      if (result.isError !== true) return { sources: read(text ?? "") };
      const message = `${backendId} returned an MCP error: ${session.mask(text ?? "unknown")}`;
      throw new WebError(message, "WEB_PROVIDER_ERROR");
    },
  };
}

/** The client's side of MCP over HTTP, as far as one call needs it. */
class McpSession implements AsyncDisposable {
  private readonly search: Search;
  private readonly signal: AbortSignal;
  /**
   * Changes during the session: post() adds the session id, and initialize() the protocol version.
   */
  private readonly headers: Record<string, string>;
  private lastId = 0;

  constructor(search: Search, signal: AbortSignal) {
    this.search = search;
    this.signal = signal;
    this.headers = { accept: "application/json, text/event-stream", ...bearer(search) };
  }

  async initialize(): Promise<void> {
    const { protocolVersion } = await this.request("initialize", {
      protocolVersion: PROTOCOL_VERSION,
      capabilities: {},
      clientInfo: { name: CLIENT_NAME, version: manifest.version },
    });
    // Set after the answer, so the first request goes out without this header, while the
    // notification and the tool call carry it.
    this.headers["mcp-protocol-version"] = textOf(protocolVersion) ?? PROTOCOL_VERSION;
    await this.post({ method: "notifications/initialized" });
  }

  async request(method: string, params: JsonObject): Promise<Record<string, unknown>> {
    // The handshake gets 1 and the tool call 2. readEnvelope() uses the number to pick the answer
    // out of a stream that also holds notifications.
    const id = ++this.lastId;
    const envelope = readEnvelope((await this.post({ id, method, params })).text, id);
    // An envelope that is no record counts as one without result or error, and ends in the general
    // message below.
    const { result, error } = isRecord(envelope) ? envelope : {};
    if (isRecord(result)) return result;
    const reason = isRecord(error) ? textOf(error.message) : undefined;
    throw new Error(this.mask(reason ?? `the answer to ${method} has no result`));
  }

  /** A server may quote the key, or the one in its address. */
  mask(text: string): string {
    return maskSecrets(text, [this.search.apiKey ?? "", ...secretsInAddress(this.search.endpoint)]);
  }

  async [Symbol.asyncDispose](): Promise<void> {
    // A server that gave out no session id has nothing to end.
    if (this.headers["mcp-session-id"] === undefined) return;
    using limit = deadline(this.signal, GOODBYE_MS, "MCP_GOODBYE_TIMEOUT");
    const request = { endpoint: this.search.endpoint, method: "DELETE", headers: this.headers } as const;
    // A courtesy: a server may refuse it, and then ends the session by itself.
    await callService(request, limit.signal).catch(() => {});
  }

  private async post(message: JsonObject): Promise<ServiceAnswer> {
    const { endpoint, apiKey = "" } = this.search;
    const body = { jsonrpc: "2.0", ...message };
    const request = { endpoint, method: "POST", headers: this.headers, body, secrets: [apiKey] } as const;
    const answer = await callService(request, this.signal);
    const sessionId = answer.headers.get("mcp-session-id");
    // Later messages send this id back, and its presence tells the disposal that there is a
    // session to end.
    if (sessionId !== null) this.headers["mcp-session-id"] = sessionId;
    return answer;
  }
}
