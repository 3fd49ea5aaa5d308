import { request, type IncomingMessage, type OutgoingHttpHeaders } from "node:http";
import { connect as connectTcp, isIP, type Socket } from "node:net";
import { unescape } from "node:querystring";
import { connect as connectTls, getCACertificates, type ConnectionOptions, type TLSSocket } from "node:tls";
import { withoutBrackets } from "./proxy-address.ts";
import type { ProxyCandidate } from "./system-proxy.ts";

const CONNECT_TIMEOUT_MS = 10_000;
const HTTPS_PORT = 443;
const TIMED_OUT = "连接超时";

/** A step of connecting has failed. The message never holds the proxy's login. */
export class DialError extends Error {
  override readonly name = "DialError";
  readonly code = "provider_unavailable";
}

export interface DialOptions {
  /** Without it the connection is direct. */
  via?: ProxyCandidate | undefined;
  /** In place of the direct TCP connection. */
  dial?: (host: string, port: number) => Socket;
  /** Trusted besides the usual certificates. */
  ca?: string;
  signal: AbortSignal;
}

/** A verified TLS connection to port 443 of the host. */
export async function dialTls(host: string, options: DialOptions): Promise<TLSSocket> {
  const { via, ca, signal } = options;
  const socket = via ? await tunnelTo(host, new URL(via.url), options) : await reach(host, options);
  const tls = quiet(connectTls({ socket, ...peerOptions(host, ca), ALPNProtocols: ["http/1.1"] }));
  try {
    await connected(tls, "secureConnect", signal);
    return tls;
  } catch (error) {
    socket.destroy();
    throw error instanceof DialError ? new DialError(`TLS：${error.message}`, { cause: error }) : error;
  }
}

/** One request, after which the connection closes. Settles when the head of the answer has come. */
export function get(tls: TLSSocket, url: URL, headers: OutgoingHttpHeaders, signal: AbortSignal) {
  return new Promise<IncomingMessage>((resolve, reject) => {
    const all = { ...headers, host: url.host, connection: "close", "user-agent": "Mozilla/5.0" };
    request({ path: url.pathname + url.search, headers: all, signal, createConnection: () => tls }, resolve)
      .on("error", reject)
      .end();
  });
}

async function reach(host: string, { dial, signal }: DialOptions): Promise<Socket> {
  const socket = quiet(dial?.(host, HTTPS_PORT) ?? connectTcp(HTTPS_PORT, withoutBrackets(host)));
  if (socket.connecting) await connected(socket, "connect", signal);
  return socket;
}

async function tunnelTo(host: string, proxy: URL, { ca, signal }: DialOptions): Promise<Socket> {
  const isSecure = proxy.protocol === "https:";
  const port = Number(proxy.port || (isSecure ? HTTPS_PORT : 80));
  const peer = peerOptions(proxy.hostname, ca);
  const socket = quiet(isSecure ? connectTls({ ...peer, port }) : connectTcp(port, peer.host));
  await connected(socket, isSecure ? "secureConnect" : "connect", signal);

  const target = `${host}:${HTTPS_PORT}`;
  const login = Buffer.from(`${unescape(proxy.username)}:${unescape(proxy.password)}`).toString("base64");
  const headers = { host: target, ...(proxy.username && { "proxy-authorization": `Basic ${login}` }) };
  const asking = request({ method: "CONNECT", path: target, headers, createConnection: () => socket });
  let status = 0;
  asking.on("connect", ({ statusCode = 0 }) => {
    status = statusCode;
    socket.emit("tunnel");
  });
  asking.on("error", (error) => socket.emit("error", error)).end();
  await connected(socket, "tunnel", signal);
  if (status >= 200 && status < 300) return socket;
  socket.destroy();
  throw new DialError(
    status === 407 ? "代理要求登录，或用户名、密码不对（HTTP 407）" : `代理不肯转接（HTTP ${status}）`,
  );
}

function peerOptions(name: string, ca: string | undefined): ConnectionOptions & { host: string } {
  const host = withoutBrackets(name);
  // An IP address is no server name, and `ca` alone would replace the usual certificates.
  return { host, ...(!isIP(host) && { servername: host }), ...(ca && { ca: [...getCACertificates(), ca] }) };
}

/** Whoever uses the connection hears of its errors. One that comes between two users must not end the process. */
function quiet<Connection extends Socket>(socket: Connection): Connection {
  return socket.on("error", () => undefined);
}

/** Waits for one step. When that fails, the socket is destroyed. */
async function connected(socket: Socket, event: string, signal: AbortSignal): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  // The error of a refused connection can have an empty message.
  const onError = (cause: NodeJS.ErrnoException) => reject(new DialError(cause.message || cause.code, { cause }));
  const onAbort = () => reject(signal.reason instanceof Error ? signal.reason : new Error("aborted"));
  const timer = setTimeout(() => reject(new DialError(TIMED_OUT)), CONNECT_TIMEOUT_MS);
  socket.on(event, resolve).on("error", onError);
  signal.addEventListener("abort", onAbort);
  if (signal.aborted) onAbort();
  try {
    await promise;
  } catch (error) {
    socket.destroy();
    throw error;
  } finally {
    clearTimeout(timer);
    socket.off(event, resolve).off("error", onError);
    signal.removeEventListener("abort", onAbort);
  }
}
