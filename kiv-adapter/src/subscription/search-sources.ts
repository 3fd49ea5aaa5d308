import { isCount, isJsonObject, type JsonObject, type JsonValue } from "@quorvane-ai/kiv-util-values";

export interface WebSource {
  url: string;
  title?: string;
  snippet?: string;
}

const WEB_URL = /^https?:\/\//i;
const LIST_MARK = /^\s*(?:[-*•]|\d+[.)])(?:\s+|$)/;

/** The pages behind a searched answer, each once: first those that it cites, then those that it only consulted. */
export function sourcesFromCodexOutput(output: readonly JsonObject[], maxResults: number): WebSource[] {
  const sources = new Map<string, WebSource>();
  for (const found of [...output.flatMap(citedSources), ...output.flatMap(consultedSources)]) {
    const url = cleanCitationUrl(found.url);
    const known = sources.get(url);
    const title = known?.title || found.title;
    const snippet = known?.snippet || found.snippet;
    if (WEB_URL.test(url)) sources.set(url, { url, ...(title && { title }), ...(snippet && { snippet }) });
  }
  return [...sources.values()].slice(0, maxResults);
}

function citedSources({ type, content }: JsonObject): WebSource[] {
  const parts = type === "message" ? objectsIn(content).filter((part) => part.type === "output_text") : [];
  return parts.flatMap(({ text, annotations }) => {
    const citations = objectsIn(annotations).filter((note) => note.type === "url_citation");
    return citations.flatMap(({ url, title, start_index: start }) => {
      if (typeof url !== "string") return [];
      const snippet = typeof text === "string" && isCount(start) ? lineBefore(text, start, citations) : undefined;
      return [{ url, title: typeof title === "string" ? title : undefined, snippet }];
    });
  });
}

function consultedSources({ type, action }: JsonObject): WebSource[] {
  const pages = type === "web_search_call" && isJsonObject(action) ? objectsIn(action.sources) : [];
  return pages.flatMap(({ url, title }) =>
    typeof url === "string" ? [{ url, title: typeof title === "string" ? title : undefined }] : [],
  );
}

/** The words of the line on which a citation stands, without its list mark and without any of its citations. */
function lineBefore(text: string, start: number, citations: readonly JsonObject[]): string {
  const lineStart = text.slice(0, start).lastIndexOf("\n") + 1;
  const starts = citations.map(({ start_index }) => start_index).filter(isCount);
  const end = Math.min(...starts.filter((other) => other >= lineStart), start);
  return text.slice(lineStart, end).replace(LIST_MARK, "").trim();
}

/** The provider marks each link as its own. With the mark, one page would count as two. */
function cleanCitationUrl(address: string): string {
  const url = URL.parse(address);
  if (url === null || !/^(?:openai|chatgpt\.com)$/.test(url.searchParams.get("utm_source") ?? "")) return address;
  url.search = url.search
    .slice(1)
    .split("&")
    .filter((pair) => !pair.startsWith("utm_source="))
    .join("&");
  return url.href;
}

function objectsIn(value: JsonValue | undefined): JsonObject[] {
  return Array.isArray(value) ? value.filter(isJsonObject) : [];
}
