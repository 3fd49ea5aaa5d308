/*
 * Holds the settings of the two web tools and registers those that are switched on. Both get the
 * context and the whole configuration, and take their own limits from it.
 */
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import type { Context } from "@quorvane-ai/trellon";
import { fetchTool } from "./fetch-tool.ts";
import { searchTool } from "./search-tool.ts";

export const name = "tool-web";
export const inject = ["tools", "web"];

/** Large, because it also cuts the HTML before the conversion, and most of a page is markup. */
export const FETCH_OUTPUT_CHARS = 200_000;

/**
 * Rules out 0 for counts, lengths and times alike. With `searchMaxQueries` at 0, for example,
 * `checkQueries` would refuse every call: an empty list for being empty, and any other for being
 * too long.
 */
const positive = (): Schema<number> => Schema.natural().min(1);

export const Config = Schema.object({
  search: Schema.boolean().default(true).description("Offers the tool that searches the web."),
  fetch: Schema.boolean().default(true).description("Offers the tool that reads a page."),
  searchMaxResults: positive().default(8).description("The most sources of one search."),
  searchMaxQueries: positive().default(4).description("The most queries of one search."),
  searchSummaryMaxChars: positive().default(1000).description("The characters that are shown of a source's summary."),
  searchTimeoutMs: positive().default(60_000).description("The time for one search."),
  fetchTimeoutMs: positive().default(45_000).description("The time for reading one page."),
  fetchMaxOutputChars: positive().default(FETCH_OUTPUT_CHARS).description("The characters that are shown of a page."),
}).default({});

export type WebToolsConfig = Resolved<typeof Config>;

/** Gives agents their tools for the web. */
export function apply(ctx: Context, config: WebToolsConfig): void {
  // The switches are independent; with both off, the plugin loads and offers nothing.
  if (config.search) ctx.tools.register(searchTool(ctx, config));
  if (config.fetch) ctx.tools.register(fetchTool(ctx, config));
}
