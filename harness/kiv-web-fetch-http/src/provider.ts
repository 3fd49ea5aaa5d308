import { assertNonNegativeInteger, assertPositiveFinite, assertTimeoutMs } from "@quorvane-ai/kiv-util-timeout";
import type { WebFetchProvider, WebFetchRequest, WebFetchResult } from "@quorvane-ai/kiv-web";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";

export const HTTP_FETCH_PROVIDER_ID = "http";

export const Config = Schema.object({
  maxResponseBytes: Schema.number()
    .default(5 * 1024 ** 2)
    .description("The most bytes that are read of a page."),
  maxBodyChars: Schema.number().default(1_000_000).description("The most characters that are kept of a page."),
  timeoutMs: Schema.number().default(30_000).description("The time for a page, with all its redirects."),
  maxRedirects: Schema.number().default(5).description("The most redirects that are followed."),
  userAgent: Schema.string().default("Mozilla/5.0 (compatible; kiv)").description("How sites see the harness."),
}).default({});

export type FetchLimits = Resolved<typeof Config>;

/** For a host that must keep requests away from some addresses. Without them, the provider goes wherever a command can. */
export interface FetchHooks {
  /** Awaited before every request, that of a redirect too. It refuses by throwing; a `WebError` stays as it is. */
  readonly checkHop?: (url: URL, signal: AbortSignal) => void | Promise<void>;
  /** Makes the connections, in place of the process-wide client. */
  readonly dispatcher?: RequestInit["dispatcher"];
}

/** Reads a page with a plain GET. */
export class HttpFetchProvider implements WebFetchProvider {
  readonly id = HTTP_FETCH_PROVIDER_ID;
  private readonly options: FetchLimits & FetchHooks;

  constructor(settings: Partial<FetchLimits> = {}, hooks: FetchHooks = {}) {
    const limits = Config({ ...settings });
    assertPositiveFinite("web-fetch-http: maxResponseBytes", limits.maxResponseBytes);
    assertPositiveFinite("web-fetch-http: maxBodyChars", limits.maxBodyChars);
    assertTimeoutMs(limits.timeoutMs, "web-fetch-http: timeoutMs");
    assertNonNegativeInteger("web-fetch-http: maxRedirects", limits.maxRedirects);
    this.options = { ...limits, ...hooks };
  }

  available(): boolean {
    return true;
  }

  async fetch({ url }: WebFetchRequest, signal: AbortSignal): Promise<WebFetchResult> {
    const { fetchPage } = await import("./fetch-page.ts");
    return fetchPage(url, this.options, signal);
  }
}
