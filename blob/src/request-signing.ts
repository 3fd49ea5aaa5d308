/*
 * Signs requests to an S3-compatible storage with AWS Signature Version 4, either in headers or in
 * the query of an address. Both ways write the request down in one canonical text, which
 * `signatureOf` hashes and signs with a key derived from the secret. The storage builds the same
 * text from what it receives, so order, escapes and spaces must match to the byte. The time comes
 * in as `now`, and nothing is sent from here.
 */
import { createHash, createHmac } from "node:crypto";

/** A login to an S3-compatible storage. */
export interface S3Credentials {
  accessKeyId: string;
  secretAccessKey: string;
  /** Goes with a login that ends by itself. */
  sessionToken?: string | undefined;
}

interface SigningOptions {
  method: string;
  url: URL;
  region: string;
  credentials: S3Credentials;
  /** ISO time. */
  now: string;
  service?: string;
}

export interface SignRequestOptions extends SigningOptions {
  headers?: Record<string, string>;
  body?: Uint8Array;
}

export interface PresignUrlOptions extends SigningOptions {
  /** In seconds. */
  expiresIn: number;
}

const ALGORITHM = "AWS4-HMAC-SHA256";
/**
 * Seven days, the longest that Signature Version 4 lets a presigned address live.
 */
const LONGEST_LIFETIME = 604_800;

/** The headers to send: those given, and what signs all of them. */
export function signRequest(options: SignRequestOptions): Record<string, string> {
  const { method, url, credentials, headers = {}, body = new Uint8Array() } = options;
  const payloadHash = sha256(body);
  const sent: Record<string, string> = {
    ...headers,
    "x-amz-content-sha256": payloadHash,
    "x-amz-date": compactTime(options.now),
  };
  // Added before the headers are signed, because the signature has to cover the token too.
  if (credentials.sessionToken) sent["x-amz-security-token"] = credentials.sessionToken;
  // `host` is signed but not returned, since the HTTP client sets it from the address. Names are
  // in lower case and sorted, and a value like " a   b " counts as "a b".
  const signed = Object.entries({ ...sent, host: url.host })
    .map(([name, value]) => [name.toLowerCase(), value.trim().replace(/\s+/g, " ")] as const)
    .sort(([a], [b]) => (a < b ? -1 : 1));
  const names = signed.map(([name]) => name).join(";");
  const lines = signed.map(([name, value]) => `${name}:${value}\n`).join("");
  // `lines` ends with a line break of its own, so the join leaves the empty line that the format
  // wants after the headers.
  const request = [method, canonicalPath(url), canonicalQuery(url), lines, names, payloadHash].join("\n");
  const credential = `${credentials.accessKeyId}/${scopeOf(options)}`;
  const signature = signatureOf(options, request);
  return {
    ...sent,
    authorization: `${ALGORITHM} Credential=${credential},SignedHeaders=${names},Signature=${signature}`,
  };
}

/** An address that needs no login until its time is over. */
export function presignUrl(options: PresignUrlOptions): string {
  const { method, credentials, expiresIn, now } = options;
  // A copy, so that the caller's address doesn't get the parameters.
  const url = new URL(options.url);
  // Whole seconds within the limits: 0.5 becomes 1, and 1,000,000 becomes 604,800.
  const lifetime = Math.min(Math.max(Math.trunc(expiresIn), 1), LONGEST_LIFETIME);
  url.searchParams.set("X-Amz-Algorithm", ALGORITHM);
  url.searchParams.set("X-Amz-Credential", `${credentials.accessKeyId}/${scopeOf(options)}`);
  url.searchParams.set("X-Amz-Date", compactTime(now));
  url.searchParams.set("X-Amz-Expires", String(lifetime));
  url.searchParams.set("X-Amz-SignedHeaders", "host");
  if (credentials.sessionToken) url.searchParams.set("X-Amz-Security-Token", credentials.sessionToken);
  const query = canonicalQuery(url);
  // The body isn't known yet when the address is made, so a fixed word stands where its hash would
  // be.
  const request = [method, canonicalPath(url), query, `host:${url.host}\n`, "host", "UNSIGNED-PAYLOAD"].join("\n");
  // The signature comes last and outside the signed query, as it can't cover itself.
  return `${url.origin}${canonicalPath(url)}?${query}&X-Amz-Signature=${signatureOf(options, request)}`;
}

/** As `encodeURIComponent`, and the signs too that it leaves alone. */
export function percentEncode(text: string): string {
  return encodeURIComponent(text).replace(/[!'()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`);
}

function signatureOf(options: SigningOptions, request: string): string {
  const { region, credentials, now, service = "s3" } = options;
  const text = [ALGORITHM, compactTime(now), scopeOf(options), sha256(request)].join("\n");
  const parts = [compactTime(now).slice(0, 8), region, service, "aws4_request"];
  // Each result is the key for the next part: day, region, service, then the fixed ending. The
  // final key is therefore good for one day, region and service only.
  const key = parts.reduce<Buffer>(
    (outer, part) => hmac(outer, part),
    Buffer.from(`AWS4${credentials.secretAccessKey}`),
  );
  return hmac(key, text).toString("hex");
}

function scopeOf({ now, region, service = "s3" }: SigningOptions): string {
  return `${compactTime(now).slice(0, 8)}/${region}/${service}/aws4_request`;
}

function canonicalPath({ pathname }: URL): string {
  // Decoding first keeps an escape from being escaped again: "%20" stays "%20" and doesn't become
  // "%2520". The split comes before it, so an escaped slash stays inside its segment.
  return pathname
    .split("/")
    .map((segment) => percentEncode(decodeURIComponent(segment)))
    .join("/");
}

function canonicalQuery({ searchParams }: URL): string {
  // Sorted after encoding, by name and then by value. `percentEncode` writes a space as "%20",
  // where `URLSearchParams` itself would write "+".
  return [...searchParams]
    .map(([name, value]) => [percentEncode(name), percentEncode(value)] as const)
    .sort(([a, x], [b, y]) => (a < b || (a === b && x < y) ? -1 : 1))
    .map(([name, value]) => `${name}=${value}`)
    .join("&");
}

/** 2026-01-31T09:30:00.000Z becomes 20260131T093000Z. */
function compactTime(iso: string): string {
  return iso.replace(/[:-]|\.\d+/g, "");
}

function sha256(content: string | Uint8Array): string {
  return createHash("sha256").update(content).digest("hex");
}

function hmac(key: Uint8Array, text: string): Buffer {
  return createHmac("sha256", key).update(text).digest();
}
