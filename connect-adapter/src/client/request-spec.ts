/*
 * Turns a call's options and the client's configuration into a complete request, without sending
 * it. buildOpenSpec picks the token, assembles and checks the headers, builds the address through
 * urlWith and fills in missing limits from the configuration. urlWith also serves the adapter's
 * own HTTP requests.
 */
import { CLIENT_INVALID_REQUEST, ConnectorError } from "./connector-error.ts";

/** A list repeats its key. What is undefined is left out. */
export type Query = Readonly<Record<string, string | readonly string[] | undefined>>;

export interface ClientConfig {
  /** The runtime's origin, perhaps with a path. */
  baseUrl: string;
  adminToken?: string | undefined;
  runtimeToken?: string | undefined;
  maxRetries: number;
  timeoutMs: number;
}

export interface CallOptions {
  retries?: number | undefined;
  timeoutMs?: number | undefined;
  signal?: AbortSignal | undefined;
}

export interface OpenInit {
  query?: Query;
  admin?: boolean;
  body?: unknown;
  connectionName?: string | undefined;
  /** Of a write: the runtime carries it out once for each key. */
  idempotencyKey?: string | undefined;
  options?: CallOptions;
  actionId?: string;
}

/**
 * The body is still a plain value here; the sender turns it into JSON.
 */
export interface RequestSpec {
  method: string;
  url: string;
  headers: Record<string, string>;
  body: unknown;
  /** How many further attempts a retryable failure gets. */
  retries: number;
  timeoutMs: number;
  signal: AbortSignal | undefined;
  actionId: string | undefined;
}

const USER_AGENT = "plenvaro-connect-adapter/1";
/**
 * Printable ASCII only: a line break or a character such as é doesn't match.
 */
const SAFE_HEADER_VALUE = /^[\x20-\x7e]*$/;

export function buildOpenSpec(config: ClientConfig, method: string, path: string, init: OpenInit = {}): RequestSpec {
  const { admin = false, body, connectionName, idempotencyKey, options = {}, actionId } = init;
  // With no token configured, the authorization header is left out altogether.
  const token = admin ? config.adminToken : config.runtimeToken;
  const headers = {
    "user-agent": USER_AGENT,
    accept: "application/json",
    ...(token !== undefined && { authorization: `Bearer ${token}` }),
    ...(body !== undefined && { "content-type": "application/json" }),
    ...(connectionName !== undefined && { "x-revev-connector-alias": connectionName }),
    ...(idempotencyKey !== undefined && { "idempotency-key": idempotencyKey }),
  };
  // Checked before anything is sent, so this failure is neither retried nor taken for a write that
  // may have happened. Left to fetch, a bad value would look like a missing answer, which is
  // retryable.
  assertSafeHeaders(headers);
  return {
    method,
    url: urlWith(config.baseUrl, path, init.query),
    headers,
    body,
    retries: options.retries ?? config.maxRetries,
    timeoutMs: options.timeoutMs ?? config.timeoutMs,
    signal: options.signal,
    actionId,
  };
}

export function urlWith(baseUrl: string, path: string, query: Query = {}): string {
  const url = new URL(baseUrl + path);
  // With { tag: ["a", "b"], q: "x" } the query becomes tag=a&tag=b&q=x. An empty list adds
  // nothing.
  for (const [name, value] of Object.entries(query)) {
    if (typeof value === "string") url.searchParams.set(name, value);
    else for (const item of value ?? []) url.searchParams.append(name, item);
  }
  return url.href;
}

/** The value stays out of the message: it may be a token. */
function assertSafeHeaders(headers: Record<string, string>): void {
  const unsafe = Object.entries(headers).find(([, value]) => !SAFE_HEADER_VALUE.test(value));
  if (!unsafe) return;
  throw new ConnectorError(`The header ${unsafe[0]} can't carry this value.`, {
    code: CLIENT_INVALID_REQUEST,
    status: 0,
  });
}
