/*
 * Declares `web_fetch`: `ctx.web` reads the page, and `fetch-output.ts` makes the model's text and
 * the client's card from the result. The tool's value holds the body as it was fetched; Markdown
 * and the cut to `fetchMaxOutputChars` come only with rendering.
 */
import { defineTool } from "@quorvane-ai/kiv-tools";
import type { Context } from "@quorvane-ai/trellon";
import { fetchCard, fetchMetaFromValue, formatFetchOutput } from "./fetch-output.ts";
import type { WebToolsConfig } from "./plugin.ts";

export const fetchTool = (ctx: Context, { fetchMaxOutputChars, fetchTimeoutMs }: WebToolsConfig) =>
  defineTool({
    name: "web_fetch",
    description:
      "Reads one web page: HTML as Markdown, and text, JSON or XML as they are. It follows redirects, runs no scripts and is signed in nowhere.",
    parameters: { url: { type: "string", required: true, description: "The whole http or https address." } },
    output: {
      schema: {
        type: "object",
        properties: {
          url: { type: "string", required: true },
          statusCode: { type: "integer", required: true },
          body: {
            type: "object",
            required: true,
            properties: {
              kind: { type: "string", enum: ["html", "text"], required: true },
              content: { type: "string", required: true },
            },
          },
          truncated: { type: "boolean", required: true },
        },
      },
      render: (_, value) => [{ type: "text", text: formatFetchOutput(value, fetchMaxOutputChars) }],
      // Must get the same value and cap as `render`: the two share one conversion by that pair,
      // and with another cap `truncated` might not match the text.
      presentationMeta: (_, value) => fetchMetaFromValue(value, fetchMaxOutputChars),
    },
    timeoutMs: fetchTimeoutMs,
    isConcurrencySafe: () => true,
    presentCall: ({ url }) => ({ card: "generic", kind: "read", title: url }),
    // A failed call gets no card. The title is the address that was asked for, while the card's
    // `url` comes from the meta.
    presentResult: ({ url }, result) => (result.isError ? undefined : fetchCard(url, result.meta)),
    execute: ({ url }, { signal }) => ctx.web.fetch({ url }, signal),
  });
