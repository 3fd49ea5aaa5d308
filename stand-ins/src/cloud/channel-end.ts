/*
 * Runs many exchanges side by side over one WebSocket, as JSON frames. visit and openSocket both
 * call begin, which registers a listener under a fresh id and sends the request; the constructor
 * passes each incoming frame to the listener with its id. A visit becomes a streamed Response, an
 * opened socket a VisitorSocket. An "end" or "abort" finishes an exchange, and the close of the
 * WebSocket aborts those still open.
 */
import { randomUUID } from "node:crypto";
import type { FrameFromCloud, RequestFrame, ServerFrame } from "@plenvaro/contracts/cloud/channel-frames";
import type { WebSocket } from "ws";

export interface VisitInit {
  method?: string;
  headers?: Record<string, string>;
  /** Sent as JSON. */
  json?: unknown;
}

export interface VisitorSocket {
  /** What the server has sent so far. */
  messages: string[];
  /**
   * Resolves on an end as well as on an abort, and never rejects.
   */
  closed: Promise<void>;
  send(text: string): void;
}

type Listener = (frame: ServerFrame) => void;

/** The cloud's end of a socket that a server opened. Paths go as they are given, the way a hostile visitor sends them. */
export class ChannelEnd {
  private readonly socket: WebSocket;
  private readonly listeners = new Map<string, Listener>();

  constructor(socket: WebSocket) {
    this.socket = socket;
    socket.on("message", (message: Buffer) => {
      const frame = JSON.parse(message.toString()) as ServerFrame;
      if (frame.type === "ping") return this.send({ type: "pong" });
      // A frame for a finished or unknown exchange is dropped. The listener is removed only after
      // it has seen its last frame.
      this.listeners.get(frame.id)?.(frame);
      if (frame.type === "end" || frame.type === "abort") this.listeners.delete(frame.id);
    });
    // Without this abort, a visit that waits for its head would stay pending and a half-read body
    // would never finish.
    socket.on("close", () => this.listeners.forEach((listener, id) => listener({ type: "abort", id })));
  }

  get isOpen(): boolean {
    return this.socket.readyState === this.socket.OPEN;
  }

  send(frame: FrameFromCloud): void {
    this.socket.send(JSON.stringify(frame));
  }

  /** Rejects when the server gives no answer. */
  visit(path: string, { method = "GET", headers = {}, json }: VisitInit = {}): Promise<Response> {
    // Compared with undefined, so null, false and 0 are sent as bodies. Without json this is
    // false, and spreading it into the request adds nothing.
    const content = json !== undefined && {
      headers: { "content-type": "application/json", ...headers },
      body: Buffer.from(JSON.stringify(json)).toString("base64"),
    };
    const { promise, resolve, reject } = Promise.withResolvers<Response>();
    // start runs inside this constructor, so the request leaves at once. On a closed socket begin
    // throws here, and visit throws too instead of returning a rejected promise.
    const body = new ReadableStream<Uint8Array>({
      start: (output) => {
        this.begin({ type: "request", method, path, headers, ...content }, (frame) => {
          // A Response with status 204 or 304 can't be constructed with a body, hence the null.
          if (frame.type === "head") resolve(new Response([204, 304].includes(frame.status) ? null : body, frame));
          if (frame.type === "chunk") output.enqueue(Buffer.from(frame.bytes, "base64"));
          if (frame.type === "end") output.close();
          if (frame.type !== "abort") return;
          const error = new Error("The exchange was aborted.");
          // After the head this has no effect, as the promise is settled; the reader then learns
          // of the abort from the stream.
          reject(error);
          output.error(error);
        });
      },
    });
    return promise;
  }

  /** Nothing when the server refuses it. */
  openSocket(path: string, headers: Record<string, string> = {}): Promise<VisitorSocket | undefined> {
    const messages: string[] = [];
    const closed = Promise.withResolvers<void>();
    return new Promise((resolve) => {
      const id = this.begin({ type: "socket", method: "GET", path, headers }, (frame) => {
        if (frame.type === "message") return void messages.push(frame.text);
        if (frame.type === "head" && frame.status === 101) {
          return resolve({
            messages,
            closed: closed.promise,
            send: (text) => this.send({ type: "message", id, text }),
          });
        }
        // Reached by a refusing head, an end or an abort. Once the socket is open, resolve changes
        // nothing and only closed matters.
        resolve(undefined);
        closed.resolve();
      });
    });
  }

  private begin(request: Omit<RequestFrame, "id">, listener: Listener): string {
    if (!this.isOpen) throw new Error("The server has closed its socket.");
    const id = randomUUID();
    // Registered before the request is sent, so no answer can come without a listener.
    this.listeners.set(id, listener);
    this.send({ ...request, id });
    return id;
  }
}
