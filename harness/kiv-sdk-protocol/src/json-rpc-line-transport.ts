import type { Readable, Writable } from "node:stream";
import { inspect } from "node:util";
import { MAX_TIMER_DELAY_MS } from "@quorvane-ai/kiv-util-timeout";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { JsonRpcResponseError, JsonRpcTransportError } from "./errors.ts";
import { LineSplitter } from "./line-splitter.ts";

export type Params = Record<string, unknown>;
/** Its result, or the promise of one, is the answer. */
export type RequestHandler = (method: string, params: Params) => unknown;
export type NotificationHandler = (method: string, params: Params) => unknown;

interface Waiter {
  method: string;
  resolve(result: unknown): void;
  reject(error: Error): void;
  timer: NodeJS.Timeout | undefined;
}

const METHOD_NOT_FOUND = -32601;
const HANDLER_FAILED = -32603;

/**
 * One end of a JSON-RPC 2.0 conversation, a message a line. Both ends may ask; requests are answered side by side.
 * The streams stay the caller's: `close` only lets go of them.
 */
export class JsonRpcLineTransport {
  /** Settles when requests can no longer be answered: the input ended, a stream broke or the transport was closed. */
  readonly ended: Promise<void>;

  private readonly input: Readable;
  private readonly output: Writable;
  private readonly lines = new LineSplitter();
  private readonly waiters = new Map<unknown, Waiter>();
  private readonly settleEnded: () => void;
  private lastId = 0;
  private hasEnded = false;
  private isClosed = false;
  private requestHandler: RequestHandler | undefined;
  private notificationHandler: NotificationHandler | undefined;

  constructor(input: Readable, output: Writable) {
    const { promise, resolve } = Promise.withResolvers<void>();
    this.ended = promise;
    this.settleEnded = resolve;
    this.input = input;
    this.output = output;
    // These stay for good: a stream may break after the transport was closed, and an unhandled error ends the process.
    output.on("error", this.end);
    input.on("error", this.end);
  }

  start(): void {
    this.input.on("data", this.read);
    this.input.on("end", this.end);
    this.input.on("close", this.end);
    // An earlier transport leaves the stream paused, and one that is over doesn't say so again.
    if (this.input.readable) this.input.resume();
    else this.end();
  }

  onRequest(handler: RequestHandler): void {
    this.requestHandler = handler;
  }

  onNotification(handler: NotificationHandler): void {
    this.notificationHandler = handler;
  }

  /** The peer's result. Rejects with its error, when no answer comes in time, or when none can come any more. */
  async request(method: string, params?: Params, timeoutMs?: number): Promise<unknown> {
    if (this.hasEnded || !this.output.writable) throw unanswered(method);
    this.lastId += 1;
    const id = this.lastId;
    const line = JSON.stringify({ jsonrpc: "2.0", id, method, params });
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    const expire = (): void => {
      this.takeWaiter(id)?.reject(
        new JsonRpcTransportError(`"${method}" got no answer within ${timeoutMs} ms`, "REQUEST_TIMEOUT"),
      );
    };
    const timer = timeoutMs === undefined ? undefined : setTimeout(expire, Math.min(timeoutMs, MAX_TIMER_DELAY_MS));
    this.waiters.set(id, { method, resolve, reject, timer });
    this.write(line);
    return promise;
  }

  notify(method: string, params?: Params): void {
    this.write(JSON.stringify({ jsonrpc: "2.0", method, params }));
  }

  /** Settles when everything written so far has left; rejects when it can't. */
  flush(): Promise<void> {
    return new Promise((resolve, reject) => {
      this.output.write("", (error) => (error ? reject(error) : resolve()));
    });
  }

  /** Requests that wait are rejected, and lines that still arrive are dropped. */
  close(): void {
    this.isClosed = true;
    this.input.off("data", this.read);
    this.input.off("end", this.end);
    this.input.off("close", this.end);
    // A stream that keeps reading keeps the process alive.
    this.input.pause();
    this.end();
  }

  private readonly end = (): void => {
    this.hasEnded = true;
    for (const id of this.waiters.keys()) {
      const waiter = this.takeWaiter(id);
      waiter?.reject(unanswered(waiter.method));
    }
    this.settleEnded();
  };

  private readonly read = (chunk: Buffer): void => {
    for (const line of this.lines.push(chunk)) {
      if (this.isClosed) return;
      this.receive(line);
    }
  };

  private receive(line: string): void {
    const message = parseRecord(line);
    if (message === undefined) return;
    const { id, method } = message;
    const hasId = typeof id === "string" || typeof id === "number";
    if (typeof method === "string") {
      const params = isRecord(message["params"]) ? message["params"] : {};
      if (hasId) void this.answer(id, method, params);
      else void this.handleNotification(method, params);
    } else if (hasId) {
      const waiter = this.takeWaiter(id);
      if (isRecord(message["error"])) waiter?.reject(new JsonRpcResponseError(message["error"]));
      else waiter?.resolve(message["result"]);
    }
  }

  private async answer(id: string | number, method: string, params: Params): Promise<void> {
    const fail = (code: number, message: string): void =>
      this.write(JSON.stringify({ jsonrpc: "2.0", id, error: { code, message } }));
    if (this.requestHandler === undefined) {
      fail(METHOD_NOT_FOUND, `method not found: ${method}`);
      return;
    }
    try {
      const result = (await this.requestHandler(method, params)) ?? null;
      this.write(JSON.stringify({ jsonrpc: "2.0", id, result }));
    } catch (error) {
      fail(HANDLER_FAILED, messageOf(error));
    }
  }

  private async handleNotification(method: string, params: Params): Promise<void> {
    try {
      await this.notificationHandler?.(method, params);
    } catch (error) {
      // There is nobody to answer, and one bad notification must not end the conversation.
      process.emitWarning(`The handler of the notification "${method}" failed: ${messageOf(error)}`);
    }
  }

  private takeWaiter(id: unknown): Waiter | undefined {
    const waiter = this.waiters.get(id);
    this.waiters.delete(id);
    clearTimeout(waiter?.timer);
    return waiter;
  }

  private write(line: string): void {
    if (this.output.writable) this.output.write(`${line}\n`);
  }
}

function unanswered(method: string): JsonRpcTransportError {
  return new JsonRpcTransportError(`"${method}" got no answer: the connection has ended`, "CONNECTION_CLOSED");
}

function messageOf(error: unknown): string {
  if (error instanceof Error) return error.message;
  return typeof error === "string" ? error : inspect(error);
}

/** The record that a line holds; nothing when it holds anything else. */
function parseRecord(line: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(line);
    return isRecord(value) ? value : undefined;
  } catch {
    // Programs print other things than messages; those aren't for this transport.
    return undefined;
  }
}
