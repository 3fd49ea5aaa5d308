/*
 * Fetches a page by following redirects itself, so that each address passes checkedUrl and the
 * host's checkHop before it is requested. fetchPage passes one signal through followRedirects and
 * readBody, and whatever they throw leaves as a WebError from fetchFailure.
 */
import { errorChain } from "@quorvane-ai/kiv-llm/errors";
import { deadline, timeoutOf } from "@quorvane-ai/kiv-util-timeout";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import { WebError, type WebFetchResult } from "@quorvane-ai/kiv-web";
import type { FetchHooks, FetchLimits } from "./provider.ts";
import { discardBody, readBody } from "./response-body.ts";

type Options = FetchLimits & FetchHooks;

const ACCEPT = "text/html,application/xhtml+xml,text/*;q=0.9,application/json;q=0.8";

/** One deadline covers all redirects and the body. */
export async function fetchPage(address: string, options: Options, signal: AbortSignal): Promise<WebFetchResult> {
  using limit = deadline(signal, options.timeoutMs, "WEB_FETCH_TIMEOUT");
  try {
    limit.signal.throwIfAborted();
    const { url, response } = await followRedirects(checkedUrl(address), options, limit.signal);
    return { url: url.href, statusCode: response.status, ...(await readBody(response, options)) };
  } catch (error) {
    throw fetchFailure(error, limit.signal);
  }
}

async function followRedirects(
  start: URL,
  options: Options,
  signal: AbortSignal,
): Promise<{ url: URL; response: Response }> {
  let url = start;
  // The bound is inclusive because the first request is no redirect: with maxRedirects at 5, up to
  // six requests go out.
  for (let followed = 0; followed <= options.maxRedirects; followed += 1) {
    const response = await get(url, options, signal);
    // A 3xx response without a location header has nowhere to lead, so it is returned as the page.
    const location = response.status >= 300 && response.status < 400 ? response.headers.get("location") : null;
    if (location === null) return { url, response };
    await discardBody(response);
    // Headers are read as Latin-1, but a site that doesn't escape its addresses writes them in UTF-8.
    url = checkedUrl(Buffer.from(location, "latin1").toString(), url);
  }
  throw new WebError(`web fetch failed: more than ${options.maxRedirects} redirects`, "WEB_PROVIDER_ERROR");
}

async function get(url: URL, { checkHop, dispatcher, userAgent }: Options, signal: AbortSignal): Promise<Response> {
  // Waiting through waitFor ends the check on an abort even if the hook ignores its signal.
  // Without a hook this resolves at once.
  await waitFor(Promise.resolve(checkHop?.(url, signal)), signal);
  // Left to itself, fetch would follow redirects past both checks, hence "manual".
  return fetch(url, {
    headers: { "user-agent": userAgent, accept: ACCEPT },
    redirect: "manual",
    signal,
    ...(dispatcher && { dispatcher }),
  });
}

function checkedUrl(address: string, base?: URL): URL {
  let url: URL;
  try {
    url = new URL(address, base);
  } catch (cause) {
    throw new WebError(`invalid URL: ${address}`, "WEB_INVALID_URL", { cause });
  }
  if (url.protocol !== "http:" && url.protocol !== "https:") {
    throw new WebError(`unsupported URL scheme "${url.protocol}" (only http and https are allowed)`, "WEB_INVALID_URL");
  }
  if (url.username !== "" || url.password !== "") {
    throw new WebError("credentials in URLs are not allowed", "WEB_BLOCKED_URL");
  }
  return url;
}

/**
 * The order matters. A time-out is looked for first, as it would otherwise pass for a caller's
 * abort, and both come before `cause`, which may be just their consequence.
 */
function fetchFailure(cause: unknown, signal: AbortSignal): WebError {
  const timeout = timeoutOf(signal, "WEB_FETCH_TIMEOUT");
  if (timeout) return new WebError("web fetch timed out", "WEB_FETCH_TIMEOUT", { cause: timeout });
  if (signal.aborted) return new WebError("web fetch aborted", "WEB_ABORTED", { cause });
  if (cause instanceof WebError) return cause;
  return new WebError(`web fetch failed: ${errorChain(cause)}`, "WEB_PROVIDER_ERROR", { cause });
}
