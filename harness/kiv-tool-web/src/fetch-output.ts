import { createLazyRequire } from "@quorvane-ai/kiv-lazy-require";
import { headOfText } from "@quorvane-ai/kiv-output-retention";
import type { ToolResultCard } from "@quorvane-ai/kiv-tools";
import { isJsonObject, type JsonObject, type JsonValue } from "@quorvane-ai/kiv-util-values";
import type { WebFetchBody, WebFetchResult } from "@quorvane-ai/kiv-web";
import type * as Conversion from "./html-to-markdown.ts";
import { EXTERNAL_CONTENT_NOTICE } from "./search-output.ts";

const FOOTER = "\n\n(Content truncated. Fetch a more specific URL or section for the rest.)";
const FOOTER_ROOM = 78;

interface Rendering {
  readonly text: string;
  readonly truncated: boolean;
}

const loadConversion = createLazyRequire<typeof Conversion>("./html-to-markdown.ts", import.meta.url);

/** By result and cap: the text and the meta of a page share one conversion. */
const renderings = new WeakMap<WebFetchResult, Map<number, Rendering>>();

/** What the model reads of a page: at most `maxChars`, with header and footer. */
export function formatFetchOutput(result: WebFetchResult, maxChars: number): string {
  return renderingOf(result, maxChars).text;
}

/** What clients need to show a page that was read. */
export function fetchMetaFromValue(result: WebFetchResult, maxChars: number): JsonObject {
  return { url: result.url, statusCode: result.statusCode, truncated: renderingOf(result, maxChars).truncated };
}

/** The meta may come from a stored log, so its shape is checked. */
export function fetchCard(title: string, meta: JsonValue | undefined): ToolResultCard | undefined {
  if (!isJsonObject(meta)) return undefined;
  const { url, statusCode, truncated } = meta;
  if (typeof url !== "string" || typeof statusCode !== "number" || typeof truncated !== "boolean") return undefined;
  return { card: "web", kind: "fetch", title, url, statusCode, truncated };
}

function renderingOf(result: WebFetchResult, cap: number): Rendering {
  const byCap = renderings.get(result) ?? new Map<number, Rendering>();
  const rendering = byCap.get(cap) ?? render(result, cap);
  renderings.set(result, byCap.set(cap, rendering));
  return rendering;
}

function render({ url, statusCode, body, truncated: isCutByProvider }: WebFetchResult, cap: number): Rendering {
  // Cutting first bounds the work of the conversion.
  const bodyText = readable(body.kind, headOfText(body.content, cap));
  const prefix = `Fetched ${url} (HTTP ${statusCode})\n\n${EXTERNAL_CONTENT_NOTICE}\n\n${bodyText}`;
  const truncated = isCutByProvider || body.content.length > cap || prefix.length > cap;
  const whole = truncated ? prefix + FOOTER : prefix;
  if (whole.length <= cap) return { text: whole, truncated };
  return {
    text: cap < FOOTER_ROOM ? headOfText(whole, cap) : headOfText(prefix, cap - FOOTER_ROOM) + FOOTER,
    truncated,
  };
}

function readable(kind: WebFetchBody["kind"], content: string): string {
  if (kind === "text") return content;
  if (kind === "html") return loadConversion().htmlToMarkdown(content);
  throw new TypeError(`unhandled web fetch body kind: ${String(kind)}`);
}
