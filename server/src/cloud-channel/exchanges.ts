/*
 * Carries visits that arrive as frames from the cloud to the server's own port, and sends the
 * answers back as frames. A visit is admitted first, then answered directly, fetched over HTTP or
 * bridged to a local WebSocket. One map from id to exchange lets later messages and aborts find
 * the visit they belong to. An id stays in it from the start of `serve` until that call ends,
 * however it ends.
 */
import { ApiError } from "@plenvaro/api";
import type { RequestFrame, ServerFrame } from "@plenvaro/contracts/cloud/channel-frames";

export type Visit = Pick<RequestFrame, "method" | "path" | "headers">;

/** An answer in place of the server's, or the terms on which the visit goes to the server. */
export type Admission =
  | Response
  | {
      /** All that the server gets. */
      headers: Record<string, string>;
      /** What the visitor gets in place of the server's answer. */
      answer(response: Response): Response | Promise<Response>;
      /** The same for each message of a WebSocket. */
      message?(text: string): string;
    };

export interface ExchangeOptions {
  /** Where this server listens. */
  localUrl(): string;
  admit(visit: Visit): Promise<Admission>;
  report(error: unknown): void;
}

interface Exchange {
  stop: AbortController;
  local?: WebSocket;
}

const MAX_EXCHANGES = 256;
/**
 * Counted before base64, which adds a third: 262,144 bytes become 349,528 characters.
 */
const CHUNK_BYTES = 256 * 1024;

/** The visits that are under way on one socket to the cloud. Each goes to the server's own port, as any request does. */
export class Exchanges {
  private readonly open = new Map<string, Exchange>();
  private readonly options: ExchangeOptions;
  /** Settles when the socket has room for more. */
  private readonly send: (frame: ServerFrame) => Promise<void>;

  constructor(options: ExchangeOptions, send: (frame: ServerFrame) => Promise<void>) {
    this.options = options;
    this.send = send;
  }

  /** Never rejects. */
  async serve(frame: RequestFrame): Promise<void> {
    const { id } = frame;
    // Returns before the `try`, so that the `finally` of a repeated id can't remove the exchange
    // that is still running under it.
    if (this.open.has(id)) return;
    const exchange: Exchange = { stop: new AbortController() };
    const { signal } = exchange.stop;
    this.open.set(id, exchange);
    try {
      // The new visit is already in the map, so the 256th is admitted and the 257th refused.
      const isCrowded = this.open.size > MAX_EXCHANGES;
      const admission = isCrowded ? refusal("rate_limited", "同时进行的请求太多") : await this.options.admit(frame);
      // An abort may have come while admission was pending. Stopping here keeps the visit from
      // reaching the server.
      signal.throwIfAborted();
      if (admission instanceof Response) await this.answer(id, admission, signal);
      else if (frame.type === "socket") await this.bridge(frame, admission, exchange);
      else await this.answer(id, await admission.answer(await this.ask(frame, admission.headers, signal)), signal);
    } catch (error) {
      // Once aborted, errors are just the result of stopping, so they are neither reported nor
      // sent.
      if (signal.aborted) return;
      this.options.report(error);
      await this.send({ type: "abort", id });
    } finally {
      // Also runs after success, where it closes a local socket that is still open.
      exchange.stop.abort();
      this.open.delete(id);
    }
  }

  pass(id: string, text: string): void {
    const local = this.open.get(id)?.local;
    // Text for an unknown id, a plain request or a socket that isn't open is dropped.
    if (local?.readyState === WebSocket.OPEN) local.send(text);
  }

  abort(id: string): void {
    this.open.get(id)?.stop.abort();
  }

  abortAll(): void {
    // Entries stay in the map here, and each `serve` removes its own as it unwinds.
    for (const { stop } of this.open.values()) stop.abort();
  }

  private ask(frame: RequestFrame, headers: Record<string, string>, signal: AbortSignal): Promise<Response> {
    const { method, path } = frame;
    // `fetch` throws on a GET or HEAD with a body, so a body sent with either is left out.
    const body = frame.body && method !== "GET" && method !== "HEAD" ? Buffer.from(frame.body, "base64") : null;
    // A redirect is handed back to the visitor instead of being followed from this machine.
    return fetch(this.localAddressOf(path), { method, headers, body, signal, redirect: "manual" });
  }

  private async answer(id: string, { status, headers, body }: Response, signal: AbortSignal): Promise<void> {
    signal.throwIfAborted();
    const passed = [...headers].filter(([name]) => !HOP_HEADERS.has(name));
    await this.send({ type: "head", id, status, headers: passed });
    // A response without a body sends its head and then the end. A piece of 600 KiB goes out as
    // 256, 256 and 88 KiB, and waiting for each send holds back further reading.
    for await (const chunk of (body ?? []) as AsyncIterable<Uint8Array>) {
      for (let start = 0; start < chunk.length; start += CHUNK_BYTES) {
        signal.throwIfAborted();
        const bytes = Buffer.from(chunk.subarray(start, start + CHUNK_BYTES)).toString("base64");
        await this.send({ type: "chunk", id, bytes });
      }
    }
    await this.send({ type: "end", id });
  }

  private async bridge({ id, path }: RequestFrame, terms: Exclude<Admission, Response>, exchange: Exchange) {
    // The constructor takes subprotocols as a separate list, so `a, b` leaves the headers and
    // becomes two trimmed names.
    const { "sec-websocket-protocol": offered, ...headers } = terms.headers;
    const protocols = offered?.split(",").map((protocol) => protocol.trim()) ?? [];
    const local = new WebSocket(this.localAddressOf(path), { protocols, headers });
    exchange.local = local;
    // No await lies between the abort check in `serve` and this listener, so an abort can't slip
    // in unnoticed.
    exchange.stop.signal.addEventListener("abort", () => local.close());
    local.addEventListener("open", () => {
      const accepted: [string, string][] = local.protocol ? [["sec-websocket-protocol", local.protocol]] : [];
      void this.send({ type: "head", id, status: 101, headers: accepted });
    });
    local.addEventListener("message", ({ data }) => {
      void this.send({ type: "message", id, text: terms.message?.(String(data)) ?? String(data) });
    });
    // Keeps `serve` waiting for the socket's whole life; otherwise its `finally` would close the
    // socket at once. A failed connection fires `close` too.
    await new Promise((resolve) => local.addEventListener("close", resolve));
    await this.send({ type: "abort", id });
  }

  /** Whatever the path holds, the host stays this one. */
  private localAddressOf(path: string): string {
    return `${this.options.localUrl()}/${path.replace(/^\//, "")}`;
  }
}

const HOP_HEADERS = new Set(["connection", "keep-alive", "transfer-encoding", "content-length"]);

/** In the API's own form. */
export function refusal(code: ApiError["code"], message: string, details?: unknown): Response {
  // The error object is built only to look up the HTTP status for the code.
  return Response.json({ error: { code, message, details } }, { status: new ApiError(code, message).status });
}

export function headersNamed(headers: Record<string, string>, names: readonly string[]): Record<string, string> {
  return Object.fromEntries(Object.entries(headers).filter(([name]) => names.includes(name)));
}
