import { STATUS_CODES, type IncomingMessage, type Server } from "node:http";
import type { Duplex } from "node:stream";
import type { WebSocket, WebSocketServer } from "ws";
import { ApiError, normalizeError } from "../gateway/api-error.ts";
import { authenticateCaller } from "../gateway/authentication.ts";
import { failureEnvelope } from "../gateway/envelopes.ts";
import { newTraceId } from "../gateway/trace-scope.ts";
import { parseSubprotocols, streamOptionsOf, WS_PATH } from "./protocol.ts";
import type { SessionDeps, WsSession } from "./ws-session.ts";

export interface EventStream {
  /** Takes no more upgrades and ends every socket. The HTTP server can't close while one is open. */
  close(): Promise<void>;
}

const MAX_MESSAGE_BYTES = 64 * 1024;
/** A client that has left this much unread isn't reading. */
const MAX_UNSENT_BYTES = 4 * 1024 * 1024;
const CLOSE_GOING_AWAY = 1001;
const CLOSE_GRACE_MS = 1000;

/** For the HTTP server's `shouldUpgradeCallback`, so that any other request with an `Upgrade` header is served as usual. */
export function isEventStreamUpgrade({ url = "", headers }: IncomingMessage): boolean {
  return url.split("?", 1)[0] === WS_PATH && headers.upgrade?.toLowerCase() === "websocket";
}

export function mountEventStream(server: Server, deps: SessionDeps): EventStream {
  let sockets: Promise<Sockets> | undefined;
  let isClosed = false;

  async function upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
    if (!isEventStreamUpgrade(request)) throw new ApiError("not_found", "没有这个接口");
    const { token } = authenticateCaller(deps, {
      bearer: parseSubprotocols(request.headers["sec-websocket-protocol"]).token,
      header: (name) => request.headers[name]?.toString(),
      needsOwnOrigin: true,
    });
    const { acceptor, Session } = await (sockets ??= loadSockets());
    if (isClosed) socket.destroy();
    else acceptor.handleUpgrade(request, socket, head, (client) => runSession(client, token, deps, Session));
  }

  function onUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    // The HTTP server has let go of the socket, and a reset that nobody listens for would end the process.
    socket.on("error", () => socket.destroy());
    upgrade(request, socket, head).catch((thrown: unknown) => {
      const error = normalizeError(thrown);
      if (error.status >= 500) deps.report("event stream", thrown);
      refuse(socket, error);
    });
  }

  server.on("upgrade", onUpgrade);
  return {
    async close() {
      isClosed = true;
      server.off("upgrade", onUpgrade);
      await Promise.all(Array.from((await sockets)?.acceptor.clients ?? [], closeClient));
    },
  };
}

interface Sockets {
  acceptor: WebSocketServer;
  Session: typeof WsSession;
}

/** At the first upgrade. */
async function loadSockets(): Promise<Sockets> {
  const { WebSocketServer } = await import("ws");
  const { WsSession: Session } = await import("./ws-session.ts");
  const acceptor = new WebSocketServer({
    noServer: true,
    maxPayload: MAX_MESSAGE_BYTES,
    // Never the entry that holds the token.
    handleProtocols: (_offered, { headers }) => parseSubprotocols(headers["sec-websocket-protocol"]).accept ?? false,
  });
  return { acceptor, Session };
}

function runSession(client: WebSocket, token: string, deps: SessionDeps, Session: typeof WsSession): void {
  const session = new Session(deps, {
    token,
    send: (text) => (client.bufferedAmount > MAX_UNSENT_BYTES ? client.terminate() : client.send(text)),
    close: (code, reason) => client.close(code, reason),
  });
  const timer = setInterval(() => session.poll(), streamOptionsOf(deps.options).pollIntervalMs).unref();
  client.on("message", (message: Buffer) => session.handle(message.toString()));
  client.on("error", () => {
    // The client broke the protocol. The library closes the socket with the fitting code.
  });
  client.on("close", () => clearInterval(timer));
}

function closeClient(client: WebSocket): Promise<void> {
  return new Promise((resolve) => {
    const grace = setTimeout(() => client.terminate(), CLOSE_GRACE_MS);
    client.once("close", () => {
      clearTimeout(grace);
      resolve();
    });
    client.close(CLOSE_GOING_AWAY);
  });
}

function refuse(socket: Duplex, error: ApiError): void {
  const trace_id = newTraceId();
  const body = JSON.stringify(failureEnvelope(error, trace_id));
  const head = [
    `HTTP/1.1 ${error.status} ${STATUS_CODES[error.status]}`,
    "Connection: close",
    "Content-Type: application/json",
    `Content-Length: ${Buffer.byteLength(body)}`,
    `X-Trace-Id: ${trace_id}`,
  ];
  socket.end(`${head.join("\r\n")}\r\n\r\n${body}`, () => socket.destroy());
}
