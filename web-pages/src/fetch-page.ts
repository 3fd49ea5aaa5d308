/*
 * Reads one web page over HTTP and gives back either its decoded text or a reason for the failure,
 * never an exception. The redirect loop checks each address, sends the request and passes the
 * first answer that is no redirect to the reader, which tests status and type, collects the body
 * under a size limit and decodes it. One abort signal, made before the first request, runs through
 * all hops and the body. Whatever is thrown on the way becomes a failure result in a single catch.
 */
import { HostRefusedError } from "@plenvaro/core/addresses";
import { causeCodeOf, type FailureKind, failureKindOf, sayStatus } from "./read-failures.ts";

/** For addresses from outside, one from `createPublicFetch`. */
export type PageFetch = (
  url: string,
  request: { headers: Record<string, string>; redirect: "manual"; signal: AbortSignal },
) => Promise<PageAnswer>;

/**
 * The part of a fetch response that is used here. Whoever holds an answer reads its body or
 * cancels it.
 */
export interface PageAnswer {
  status: number;
  headers: { get(name: string): string | null };
  body: (AsyncIterable<Uint8Array> & { cancel(): Promise<void> }) | null;
}

export interface PageOptions {
  /** It goes to the origin that was asked for, and to no other. */
  cookie?: string;
  /** For all hops and the body together. */
  timeoutMs?: number;
  signal?: AbortSignal;
}

/**
 * A failure has status and final_url only once a last answer has come, and failure_kind only when
 * something was thrown. A refused address and too many redirects carry the reason alone.
 */
export type PageResult =
  | { ok: true; html: string; status: number; final_url: string; content_type: string }
  | { ok: false; reason: string; status?: number; final_url?: string; failure_kind?: FailureKind };

export const BRAND_INTAKE_USER_AGENT = "Mozilla/5.0 (compatible; Plenvaro)";
export const BRAND_INTAKE_TIMEOUT_MS = 15_000;

const MAX_PAGE_MEGABYTES = 5;
const MAX_REDIRECTS = 5;
const REDIRECTS = new Set([301, 302, 303, 307, 308]);
/**
 * The empty type passes, so a page without a content type is still read. "application/xhtml+xml"
 * and "application/json" pass too, while "application/pdf" does not.
 */
const TEXT_TYPE = /^(?:$|text\/|application\/(?:[\w.-]+\+)?(?:xml|json)$)/;
const FAILURE_WORDS = { dns: "找不到这个域名", timeout: "等太久，对方没给回话", unreachable: "连不上" };

/** Never throws. Redirects are followed hop by hop, so that each passes the checks of `fetch`. */
export async function fetchPage(fetch: PageFetch, address: string, options: PageOptions = {}): Promise<PageResult> {
  const { cookie, timeoutMs = BRAND_INTAKE_TIMEOUT_MS } = options;
  const signal = AbortSignal.any([AbortSignal.timeout(timeoutMs), ...(options.signal ? [options.signal] : [])]);
  let url = URL.parse(address);
  const origin = url?.origin;
  try {
    // Six requests at most: the first and five redirects. If the sixth answer redirects as well,
    // the loop runs out.
    for (let hops = 0; hops <= MAX_REDIRECTS; hops++) {
      // Tested on every hop, since a redirect can also lead to another scheme or to an address
      // with a password. URL.parse gives null for what it can't read.
      if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) {
        return { ok: false, reason: "这不是一个能打开的网址" };
      }
      // Built anew for each hop, because the cookie depends on where the hop goes. An origin
      // includes scheme and port, so a redirect from http to https on the same host drops the
      // cookie.
      const headers = {
        "user-agent": BRAND_INTAKE_USER_AGENT,
        accept: "text/html,application/xhtml+xml,*/*;q=0.8",
        ...(cookie && url.origin === origin && { cookie }),
      };
      const answer: PageAnswer = await fetch(url.href, { headers, redirect: "manual", signal });
      // A redirect status without a location counts as the last answer, and pageOf reports it by
      // its status.
      const location = REDIRECTS.has(answer.status) ? answer.headers.get("location") : null;
      // The await keeps errors from reading the body inside this try; without it they would reach
      // the caller.
      if (location === null) return await pageOf(answer, url.href);
      await answer.body?.cancel();
      // A relative location is resolved against the current hop, not against the first address.
      url = URL.parse(location, url.href);
    }
    return { ok: false, reason: "跳转太多次，不跟了" };
  } catch (error) {
    return failureOf(error);
  }
}

async function pageOf({ status, headers, body }: PageAnswer, final_url: string): Promise<PageResult> {
  const declared = headers.get("content-type")?.toLowerCase() ?? "";
  const content_type = declared.split(";")[0]?.trim() ?? "";
  const isSuccess = status >= 200 && status < 300;
  if (!isSuccess || !TEXT_TYPE.test(content_type)) {
    await body?.cancel();
    return { ok: false, status, final_url, reason: isSuccess ? "这不是网页，是一份文件" : sayStatus(status) };
  }
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body ?? []) {
    // The size is checked before the chunk is kept, so exactly 5 MB still passes. Returning from
    // the loop closes the iterator, which for a web stream cancels the rest.
    size += chunk.length;
    if (size > MAX_PAGE_MEGABYTES * 1024 * 1024) {
      return { ok: false, status, final_url, reason: `页面太大（超过 ${MAX_PAGE_MEGABYTES} MB）` };
    }
    chunks.push(chunk);
  }
  // Decoding waits for the joined bytes, since a character can be split between two chunks.
  return { ok: true, html: decoded(Buffer.concat(chunks), declared), status, final_url, content_type };
}

/** By the header, else by what the page says of itself at its start. */
function decoded(bytes: Buffer, contentType: string): string {
  // Latin-1 maps each byte to one character, so the start can be searched before the encoding is
  // known. The header stands first in the searched text and therefore wins. With no match the
  // charset is undefined, which means UTF-8.
  const charset = /charset=["']?([\w-]+)/i.exec(`${contentType} ${bytes.toString("latin1", 0, 1024)}`)?.[1];
  try {
    return new TextDecoder(charset).decode(bytes);
  } catch {
    // No encoding has that name.
    return new TextDecoder().decode(bytes);
  }
}

function failureOf(error: unknown): PageResult {
  // undici's fetch wraps a connection error in its own, so a refusal by the connector is found in
  // the cause.
  const cause = error instanceof Error ? error.cause : undefined;
  if (cause instanceof HostRefusedError) {
    return { ok: false, reason: cause.message, failure_kind: cause.code === "unreachable" ? "dns" : "unreachable" };
  }
  const [failure_kind, code] = [failureKindOf(error), causeCodeOf(error)];
  return { ok: false, reason: FAILURE_WORDS[failure_kind] + (code ? `（${code}）` : ""), failure_kind };
}
