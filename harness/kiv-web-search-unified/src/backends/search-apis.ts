// The backends that answer one request with a list of hits in JSON.
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { jsonOf, recordsIn, sourceOf } from "@quorvane-ai/kiv-web/wire";
import { bearer, defineBackend, excerptOf, httpExchange } from "./backend.ts";

const SNIPPET_CHARS = 500;
/**
 * An answer text may be longer than a snippet, since there is one for the whole search.
 */
const ANSWER_CHARS = 2000;
/** Brave and Tavily refuse a request for more. */
const MOST_HITS = 20;

const snippetOf = (field: unknown): string => excerptOf(field, SNIPPET_CHARS);

export const brave = defineBackend(
  "brave",
  { endpoint: "https://api.search.brave.com/res/v1/web/search", apiKeyEnv: "BRAVE_API_KEY" },
  (search) => {
    const { recency, lang, region } = search.filters;
    // A limit of 50 asks for 20 hits, and one of 8 for 8. A recency of "week" becomes "pw", from
    // its first letter.
    const parameters = {
      q: search.query,
      count: Math.min(search.limit, MOST_HITS),
      freshness: recency && `p${recency[0]}`,
      country: region,
      search_lang: lang,
    };
    return httpExchange(search, { parameters, keyHeaders: { "x-subscription-token": search.apiKey } }, (answer) => ({
      sources: recordsIn(jsonOf(answer), "web", "results").map(({ url, title, description, age }) =>
        sourceOf({ url, title, snippet: description, publishedAt: age }),
      ),
    }));
  },
);

export const tavily = defineBackend(
  "tavily",
  { endpoint: "https://api.tavily.com/search", apiKeyEnv: "TAVILY_API_KEY" },
  (search) => {
    const { recency } = search.filters;
    // Of the filters only recency is sent, as the whole word, and the member is left out when
    // there is none.
    const body = {
      query: search.query,
      max_results: Math.min(search.limit, MOST_HITS),
      include_answer: true,
      ...(recency && { time_range: recency }),
    };
    return httpExchange(search, { body, keyHeaders: bearer(search) }, (answer) => {
      // Parsed once, because both the hits and the written answer are read from it.
      const json = jsonOf(answer);
      return {
        sources: recordsIn(json, "results").map(({ url, title, content, publishedAt }) =>
          sourceOf({ url, title, snippet: snippetOf(content), publishedAt }),
        ),
        content: excerptOf(isRecord(json) && json.answer, ANSWER_CHARS),
      };
    });
  },
);

export const serper = defineBackend(
  "serper",
  { endpoint: "https://google.serper.dev/search", apiKeyEnv: "SERPER_API_KEY" },
  (search) => {
    const { recency, lang, region } = search.filters;
    // A recency of "month" becomes "qdr:m", and a region of "AT" becomes "at". Filters that aren't
    // set add no member to the body.
    const body = {
      q: search.query,
      num: search.limit,
      ...(recency && { tbs: `qdr:${recency[0]}` }),
      ...(lang && { hl: lang }),
      ...(region && { gl: region.toLowerCase() }),
    };
    return httpExchange(search, { body, keyHeaders: { "x-api-key": search.apiKey } }, (answer) => {
      const json = jsonOf(answer);
      // The date is a parameter of its own because only the news items pass one.
      const hitOf = ({ link, title, snippet }: Record<string, unknown>, publishedAt?: unknown) =>
        sourceOf({ url: link, title, snippet: snippetOf(snippet), publishedAt });
      // Passing hitOf straight to map() would hand it the index as its second argument, and the
      // hits would get 0, 1, 2 as their dates.
      const organic = recordsIn(json, "organic").map((item) => hitOf(item));
      // News items follow the organic hits, so they rank below them whatever their date.
      return { sources: [...organic, ...recordsIn(json, "news").map((item) => hitOf(item, item.date))] };
    });
  },
);

/** Self-hosted, so there is no address to fall back on. */
export const searxng = defineBackend("searxng", { endpoint: "" }, (search) => {
  // The region isn't sent. Recency goes out as the whole word, unlike the one-letter codes for
  // Brave and Serper.
  const { recency, lang } = search.filters;
  const parameters = { q: search.query, format: "json", time_range: recency, language: lang };
  // Each hit keeps the name of the engine that the instance reports for it.
  return httpExchange(search, { parameters, keyHeaders: bearer(search) }, (answer) => ({
    sources: recordsIn(jsonOf(answer), "results").map(({ url, title, content, engine }) =>
      sourceOf({ url, title, snippet: snippetOf(content), sourceEngine: engine }),
    ),
  }));
});

/**
 * Neither recency nor language nor region is sent, so these filters don't narrow the search here.
 */
export const mojeek = defineBackend(
  "mojeek",
  { endpoint: "https://api.mojeek.com/search", apiKeyEnv: "MOJEEK_API_KEY" },
  (search) => {
    // This service takes its key as a parameter, so the exchange gets no key headers.
    const parameters = { q: search.query, fmt: "json", t: search.limit, api_key: search.apiKey };
    return httpExchange(search, { parameters }, (answer) => ({
      sources: recordsIn(jsonOf(answer), "response", "results").map(({ url, title, desc, last_updated: publishedAt }) =>
        sourceOf({ url, title, snippet: snippetOf(desc), publishedAt }),
      ),
    }));
  },
);
