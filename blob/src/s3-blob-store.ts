/*
 * Keeps blobs as objects in a bucket, through signed HTTP requests. `urlOf` checks a key and puts
 * it under the optional folder; `send` signs, fetches and hands back whatever status came. Its
 * callers judge that status: reads take 404 for a missing blob, and `assertSuccess` turns other
 * failures into a `BlobError`. Metadata travels as prefixed headers of the same request as the
 * body. Sealing is done in the base class, so the bytes are passed on here as they come.
 */
import { BlobError } from "./blob-error.ts";
import { assertKey } from "./blob-key.ts";
import type { StoredHead, StoredMetadata } from "./blob-metadata.ts";
import {
  BlobStore,
  type BlobEntry,
  type BlobStoreDescription,
  type BlobStoreOptions,
  type PresignOptions,
  type StoredBlob,
} from "./blob-store.ts";
import { percentEncode, presignUrl, signRequest, type S3Credentials } from "./request-signing.ts";
import { parseListing, type ListingPage } from "./s3-listing.ts";

export interface S3BlobStoreOptions extends BlobStoreOptions {
  endpoint: string;
  bucket: string;
  credentials: S3Credentials;
  region?: string | undefined;
  /** A folder of the bucket that holds all keys. */
  prefix?: string | undefined;
  fetch?: typeof fetch;
}

/**
 * LIST is no HTTP method: it goes out as a GET, and has its own name for the error messages.
 */
type Operation = "GET" | "HEAD" | "PUT" | "DELETE" | "LIST";

/**
 * The body is already read to its end, so an error message can quote it.
 */
interface Answer {
  status: number;
  headers: Headers;
  bytes: Uint8Array;
}

const META_PREFIX = "x-amz-meta-";
const PAGE_SIZE = 1_000;
/**
 * In characters, so that a long error page doesn't fill the message.
 */
const DETAIL_LENGTH = 400;
/**
 * In seconds.
 */
const DEFAULT_LIFETIME = 300;

/** Blobs in a bucket of an S3-compatible storage. */
export class S3BlobStore extends BlobStore {
  private readonly bucketUrl: string;
  private readonly prefix: string;
  private readonly region: string;
  private readonly credentials: S3Credentials;
  private readonly fetch: typeof fetch;

  constructor(options: S3BlobStoreOptions) {
    super(options);
    const { endpoint, bucket, prefix = "" } = options;
    this.bucketUrl = `${endpoint.replace(/\/+$/, "")}/${percentEncode(bucket)}`;
    const folder = prefix.replace(/^\/+|\/+$/g, "");
    // The folder is kept as "a/b/", or as "" when there is none. Without the closing slash, a
    // listing of the folder "a" would also match what lies in "ab".
    this.prefix = folder && `${assertKey(folder)}/`;
    this.region = options.region ?? "us-east-1";
    this.credentials = options.credentials;
    this.fetch = options.fetch ?? fetch;
  }

  /**
   * Collects all pages, in the order in which the storage gives them: 2,500 blobs come as 1,000,
   * 1,000 and 500.
   */
  async list(prefix: string): Promise<BlobEntry[]> {
    const entries: BlobEntry[] = [];
    let page: ListingPage | undefined;
    do {
      page = await this.listPage(prefix, PAGE_SIZE, page?.next);
      entries.push(...page.entries);
      // Without a token the next request would fetch the first page again, and the loop might
      // never end.
      if (page.isTruncated && !page.next) {
        throw new BlobError(`S3 LIST ${prefix} failed: a page says that more follows, and not where`, "backend_error");
      }
    } while (page.isTruncated);
    return entries;
  }

  /** A bucket answers 204 also for a key that it doesn't have. */
  async delete(key: string): Promise<void> {
    assertSuccess(await this.send("DELETE", key, this.urlOf(key)), "DELETE", key);
  }

  /** Nothing for a sealed body: whoever followed the link couldn't open it. */
  async presign(key: string, { method = "GET", expiresIn = DEFAULT_LIFETIME }: PresignOptions = {}) {
    // A missing blob still gets an address, so one can be made for a PUT of a new key. A failure
    // other than 404 throws here, before anything is signed.
    if ((await this.head(key))?.encrypted) return undefined;
    const { region, credentials } = this;
    return presignUrl({ method, url: this.urlOf(key), region, credentials, expiresIn, now: this.clock.now() });
  }

  describe(): BlobStoreDescription {
    const display = `${this.bucketUrl}/${this.prefix}`.replace(/^https?:\/\/|\/$/g, "");
    return { kind: "s3", display, encrypted: this.cipher !== undefined };
  }

  override async reachable(): Promise<boolean> {
    try {
      // A single entry is enough to ask for, as only the answer matters. An empty bucket counts as
      // reachable too.
      await this.listPage("", 1);
      return true;
    } catch (error) {
      // A refused login and a broken connection both arrive as a `BlobError` and mean no. Other
      // errors are not about the storage and go on to the caller.
      if (error instanceof BlobError) return false;
      throw error;
    }
  }

  protected async write(key: string, { bytes, metadata, content_type }: StoredBlob): Promise<void> {
    const headers: Record<string, string> = { "content-length": String(bytes.length) };
    if (content_type !== undefined) headers["content-type"] = content_type;
    // `metadataOf` has percent-encoded file names, subjects and extra values, so text beyond ASCII
    // can pass in a header.
    for (const [name, value] of Object.entries(metadata)) headers[META_PREFIX + name] = value;
    assertSuccess(await this.send("PUT", key, this.urlOf(key), { headers, body: bytes }), "PUT", key);
  }

  protected async read(key: string): Promise<StoredBlob | undefined> {
    const answer = await this.send("GET", key, this.urlOf(key));
    // Has to come before `assertSuccess`, which would throw for a missing blob.
    if (answer.status === 404) return undefined;
    assertSuccess(answer, "GET", key);
    return { ...headOf(answer.headers), bytes: answer.bytes };
  }

  protected async readHead(key: string): Promise<StoredHead | undefined> {
    const answer = await this.send("HEAD", key, this.urlOf(key));
    if (answer.status === 404) return undefined;
    // An answer to HEAD has no body, so the error carries little more than the status.
    assertSuccess(answer, "HEAD", key);
    return headOf(answer.headers);
  }

  private async listPage(prefix: string, size: number, next?: string): Promise<ListingPage> {
    const url = new URL(this.bucketUrl);
    url.searchParams.set("list-type", "2");
    url.searchParams.set("prefix", this.prefix + prefix);
    url.searchParams.set("max-keys", String(size));
    if (next !== undefined) url.searchParams.set("continuation-token", next);
    const answer = await this.send("LIST", prefix, url);
    assertSuccess(answer, "LIST", prefix);
    const page = parseListing(textOf(answer));
    // The folder was put before the prefix in the request and is cut off again here, so callers
    // see their own keys: with the folder "a/", "a/x/1" comes back as "x/1".
    return {
      ...page,
      entries: page.entries.map(({ key, size: bytes }) => ({ key: key.slice(this.prefix.length), size: bytes })),
    };
  }

  private urlOf(key: string): URL {
    // Segments are encoded one by one so that the slashes stay: "a+b/c=1" becomes "a%2Bb/c%3D1".
    // `assertKey` refuses "." and "..", which `URL` would otherwise resolve, and the path could
    // leave the folder.
    const path = `${this.prefix}${assertKey(key)}`.split("/").map(percentEncode).join("/");
    return new URL(`${this.bucketUrl}/${path}`);
  }

  /**
   * Throws a `BlobError` only when no complete answer arrives; an error status is returned like
   * any other.
   */
  private async send(
    operation: Operation,
    subject: string,
    url: URL,
    { headers, body }: { headers?: Record<string, string>; body?: Uint8Array } = {},
  ): Promise<Answer> {
    const { region, credentials } = this;
    const method = operation === "LIST" ? "GET" : operation;
    // The signature covers the headers and the hash of the body, so neither may change between
    // here and the fetch.
    const signed = signRequest({ method, url, headers, body, region, credentials, now: this.clock.now() });
    try {
      const response = await this.fetch(url, {
        method,
        headers: signed,
        body: body as Uint8Array<ArrayBuffer> | undefined,
        // Another site has no business with what the login signed.
        redirect: "manual",
      });
      // Awaited inside the `try`, so that a connection that breaks in the middle of the body is
      // reported as well.
      return { status: response.status, headers: response.headers, bytes: await response.bytes() };
    } catch (error) {
      throw new BlobError(`S3 ${operation} ${subject} failed: ${reasonOf(error)}`, "backend_error", { cause: error });
    }
  }
}

function assertSuccess(answer: Answer, operation: Operation, subject: string): void {
  const { status } = answer;
  // A redirect isn't followed, so its 3xx status counts as a failure here.
  if (status >= 200 && status < 300) return;
  const detail = textOf(answer).slice(0, DETAIL_LENGTH);
  const code = status === 403 ? "forbidden" : "backend_error";
  throw new BlobError(`S3 ${operation} ${subject} failed: ${status} ${detail}`, code);
}

function headOf(headers: Headers): StoredHead {
  const metadata: StoredMetadata = {};
  for (const [name, value] of headers) {
    // `Headers` gives names in lower case, so the prefix matches however the storage wrote them.
    if (name.startsWith(META_PREFIX)) metadata[name.slice(META_PREFIX.length)] = value;
  }
  // A missing or unreadable date gives NaN. `modified_at` is then left out, and `statOf` falls
  // back to the current time if the metadata has no time either.
  const modified = Date.parse(headers.get("last-modified") ?? "");
  return {
    metadata,
    content_type: headers.get("content-type") ?? undefined,
    length: Number(headers.get("content-length") ?? 0),
    ...(Number.isNaN(modified) ? {} : { modified_at: new Date(modified).toISOString() }),
  };
}

/**
 * Bytes that aren't valid UTF-8 become replacement characters and don't throw, so a garbled error
 * page can't hide the status.
 */
function textOf({ bytes }: Answer): string {
  return new TextDecoder().decode(bytes);
}

/** What lies behind "fetch failed". The error of a refused connection can have an empty message. */
function reasonOf(error: unknown): string {
  const cause = error instanceof Error && error.cause instanceof Error ? error.cause : error;
  if (!(cause instanceof Error)) return String(cause);
  // With an empty message the code is used, such as ECONNREFUSED, and without a code the name of
  // the error.
  return cause.message || ("code" in cause ? String(cause.code) : cause.name);
}
