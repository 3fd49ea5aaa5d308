/*
 * Defines the web search tool for one context and configuration. A call hands its queries to a
 * runner, and the value that comes back is rendered twice: as text for the model and as meta for
 * clients. The card of a finished call is built from that meta and the queries, not from the value
 * itself.
 */
import { defineTool } from "@quorvane-ai/kiv-tools";
import type { Context } from "@quorvane-ai/trellon";
import type { WebToolsConfig } from "./plugin.ts";
import { formatSearchOutput, searchCard, searchMetaFromValue } from "./search-output.ts";

export const searchTool = (ctx: Context, config: WebToolsConfig) =>
  defineTool({
    name: "web_search",
    description: `Searches the web and lists up to ${config.searchMaxResults} sources with excerpts. Use it for what may have changed or what you don't know.${config.fetch ? " Open a source with web_fetch when its excerpt isn't enough." : ""}`,
    parameters: {
      queries: {
        type: "array",
        required: true,
        items: { type: "string" },
        description: `1 to ${config.searchMaxQueries} queries. They run at once, and their sources are merged.`,
      },
    },
    output: {
      schema: {
        type: "object",
        properties: {
          sources: {
            type: "array",
            required: true,
            items: {
              type: "object",
              properties: {
                url: { type: "string", required: true },
                title: { type: "string" },
                snippet: { type: "string" },
                summary: { type: "string" },
                publishedAt: { type: "string" },
              },
            },
          },
          content: { type: "string" },
          truncated: { type: "boolean", required: true },
        },
      },
      render: (_, value) => [{ type: "text", text: formatSearchOutput(value) }],
      presentationMeta: (_, value) => searchMetaFromValue(value),
    },
    timeoutMs: config.searchTimeoutMs,
    isConcurrencySafe: () => true,
    presentCall: ({ queries }) => ({ card: "generic", kind: "search", title: queries.join(", ") }),
    // A failed call gets no card from here, and neither does a result whose meta doesn't pass the
    // shape check in searchCard.
    presentResult: ({ queries }, result) => (result.isError ? undefined : searchCard(queries.join(", "), result.meta)),
    async execute({ queries }, { signal }) {
      // Loaded by the first call, so that defining the tool doesn't pull in the search code. Later
      // calls get the module from the cache.
      const { runQueries } = await import("./run-queries.ts");
      return runQueries(ctx.web, queries, config, signal);
    },
  });
