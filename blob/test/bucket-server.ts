import { createHash } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { buffer } from "node:stream/consumers";
import { presignUrl, signRequest, type S3Credentials } from "../src/index.ts";

export interface StoredObject {
  headers: Record<string, string>;
  bytes: Buffer;
}

export interface BucketServer {
  endpoint: string;
  /** By the whole key, as the bucket has it. */
  objects: Map<string, StoredObject>;
  listings: number;
  close(): Promise<void>;
}

export const CREDENTIALS: S3Credentials = { accessKeyId: "reader", secretAccessKey: "a secret" };
export const REGION = "eu-test-1";
export const BUCKET = "brand";

const OWN_HEADERS = ["host", "x-amz-content-sha256", "x-amz-date", "x-amz-security-token"];

/** A storage with one bucket. It serves nothing whose signature doesn't fit what arrived. */
export async function startBucketServer(): Promise<BucketServer> {
  const server = createServer((request, response) => void serve(bucket, request, response));
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  const { port } = server.address() as AddressInfo;
  const bucket: BucketServer = {
    endpoint: `http://127.0.0.1:${port}`,
    objects: new Map(),
    listings: 0,
    async close() {
      server.closeAllConnections();
      await new Promise((closed) => server.close(closed));
    },
  };
  return bucket;
}

async function serve(bucket: BucketServer, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const url = new URL(request.url ?? "", bucket.endpoint);
  const body = await buffer(request);
  const answer = (status: number, text: string): void => void response.writeHead(status).end(text);
  if (url.searchParams.has("X-Amz-Signature") ? !isPresigned(url, request) : !isSigned(url, request, body)) {
    return answer(403, "<Error><Code>SignatureDoesNotMatch</Code></Error>");
  }
  const [, name, ...path] = url.pathname.split("/").map(decodeURIComponent);
  if (name !== BUCKET) return answer(404, "<Error><Code>NoSuchBucket</Code></Error>");
  const key = path.join("/");
  if (key === "") return answer(200, listing(bucket, url.searchParams));
  if (request.method === "PUT") {
    const headers = Object.entries(request.headers).filter(([header]) => /^(?:x-amz-meta-|content-)/.test(header));
    bucket.objects.set(key, { headers: Object.fromEntries(headers) as Record<string, string>, bytes: body });
    return answer(200, "");
  }
  if (request.method === "DELETE") {
    bucket.objects.delete(key);
    return answer(204, "");
  }
  const stored = bucket.objects.get(key);
  if (!stored) return answer(404, "<Error><Code>NoSuchKey</Code></Error>");
  response.writeHead(200, stored.headers).end(request.method === "HEAD" ? undefined : stored.bytes);
}

function isSigned(url: URL, request: IncomingMessage, body: Buffer): boolean {
  const { authorization = "", "x-amz-date": now = "", "x-amz-content-sha256": hash } = request.headers;
  const names = /SignedHeaders=([^,]*)/.exec(authorization)?.[1]?.split(";") ?? [];
  const mustBeSigned = Object.keys(request.headers).filter((name) => name.startsWith("x-amz-"));
  if (!mustBeSigned.every((name) => names.includes(name))) return false;
  if (hash !== createHash("sha256").update(body).digest("hex")) return false;
  const given = names.filter((name) => !OWN_HEADERS.includes(name));
  const headers = Object.fromEntries(given.map((name) => [name, String(request.headers[name])]));
  const options = { method: request.method ?? "", url, region: REGION, credentials: CREDENTIALS, now: String(now) };
  return signRequest({ ...options, headers, body }).authorization === authorization;
}

function isPresigned(url: URL, request: IncomingMessage): boolean {
  const bare = new URL(url.pathname, url);
  const now = url.searchParams.get("X-Amz-Date") ?? "";
  const expiresIn = Number(url.searchParams.get("X-Amz-Expires"));
  const options = { method: request.method ?? "", url: bare, region: REGION, credentials: CREDENTIALS, now, expiresIn };
  return presignUrl(options) === url.href;
}

function listing(bucket: BucketServer, query: URLSearchParams): string {
  bucket.listings += 1;
  const after = query.get("continuation-token")?.replace(/^after&/, "") ?? "";
  const size = Number(query.get("max-keys"));
  const keys = [...bucket.objects.keys()].filter((key) => key.startsWith(query.get("prefix") ?? "") && key > after);
  const page = keys.sort().slice(0, size);
  const contents = page.map(
    (key) => `<Contents><Key>${key}</Key><Size>${bucket.objects.get(key)?.bytes.length}</Size></Contents>`,
  );
  const more = `<NextContinuationToken>after&amp;${page.at(-1)}</NextContinuationToken>`;
  const isTruncated = keys.length > size;
  return `<ListBucketResult><IsTruncated>${isTruncated}</IsTruncated>${contents.join("\n")}${isTruncated ? more : ""}</ListBucketResult>`;
}
