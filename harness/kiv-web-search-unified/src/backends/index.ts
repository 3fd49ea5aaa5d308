import type { Backend } from "./backend.ts";
import { duckduckgo } from "./duckduckgo.ts";
import { exa } from "./exa.ts";
import { anthropic, openai } from "./model-search.ts";
import { parallel } from "./parallel.ts";
import { brave, mojeek, searxng, serper, tavily } from "./search-apis.ts";

/** In the order in which they are asked, which breaks the ties between their hits. */
export const BACKENDS: readonly Backend[] = [
  exa,
  parallel,
  duckduckgo,
  searxng,
  brave,
  tavily,
  serper,
  mojeek,
  anthropic,
  openai,
];

/** The ids of those that need no key. SearXNG is asked only once it has an address. */
export const KEYLESS_SEARCH_BACKENDS: readonly string[] = BACKENDS.flatMap(({ id, defaults }) =>
  defaults.apiKeyEnv === undefined ? id : [],
);
