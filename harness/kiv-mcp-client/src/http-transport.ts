import { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import { ErrorCode, type JSONRPCMessage, type RequestId } from "@modelcontextprotocol/sdk/types.js";
import type { ClientConfig } from "./config.ts";
import { McpLocalError } from "./errors.ts";

/**
 * Talks to a server over HTTP. The library lets a request wait out its time limit when its stream ends without the
 * answer; here it fails at once.
 */
export class HttpTransport extends StreamableHTTPClientTransport {
  /** The requests whose answer can only come on the stream that they opened. */
  private readonly awaited = new Set<RequestId>();

  constructor({ url, headers }: ClientConfig) {
    // Headers hold credentials, which go to the configured address alone.
    const redirect = Object.keys(headers).length > 0 && ({ redirect: "error" } as const);
    super(new URL(url), {
      requestInit: { headers },
      fetch: async (target, init) => this.watched(await fetch(target, { ...init, ...redirect }), init),
    });
    // The client puts its own handler behind this one.
    this.onmessage = (message) => {
      if (!("method" in message) && message.id !== undefined) this.awaited.delete(message.id);
    };
  }

  override async send(message: JSONRPCMessage): Promise<void> {
    const id = requestIdOf(message);
    if (id === undefined) return super.send(message);
    this.awaited.add(id);
    try {
      // A stream whose events have ids is one that the library takes up again.
      await super.send(message, { onresumptiontoken: () => void this.awaited.delete(id) });
    } catch (error) {
      this.awaited.delete(id);
      // The parser's own message would quote a piece of the answer, in which a credential can't be recognised.
      throw error instanceof SyntaxError ? new McpLocalError("the server's answer is no JSON") : error;
    }
  }

  private watched(response: Response, init: RequestInit | undefined): Response {
    const isStream = response.ok && /^text\/event-stream/i.test(response.headers.get("content-type") ?? "");
    if (!isStream || !response.body || typeof init?.body !== "string") return response;
    const id = requestIdOf(JSON.parse(init.body) as JSONRPCMessage);
    if (id === undefined) return response;
    const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>();
    // The library first gets to read what has come before the end.
    const onEnd = (): void => void setImmediate(() => this.failIfAwaited(id));
    response.body.pipeTo(writable).then(onEnd, onEnd);
    return new Response(readable, response);
  }

  private failIfAwaited(id: RequestId): void {
    if (!this.awaited.has(id)) return;
    const error = { code: ErrorCode.ConnectionClosed, message: "the server's stream ended before the answer" };
    this.onmessage?.({ jsonrpc: "2.0", id, error });
  }
}

function requestIdOf(message: JSONRPCMessage): RequestId | undefined {
  return "method" in message && "id" in message ? message.id : undefined;
}
