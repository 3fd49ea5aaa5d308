/*
 * Races a `web_fetch` tool call against a plain `fetch` with one Turndown conversion, both for the
 * same page from a local site. The site, the plugins and the converter are set up once in
 * `prepare`, so the timed part is the request and what is made of its answer.
 */
import { ToolCallId } from "@quorvane-ai/kiv-brand";
import SystemPrompt from "@quorvane-ai/kiv-system-prompt";
import * as webTools from "@quorvane-ai/kiv-tool-web";
import { type ToolCall, ToolsService } from "@quorvane-ai/kiv-tools";
import { WebRuntime } from "@quorvane-ai/kiv-web";
import { LocalSite } from "@quorvane-ai/kiv-web/testing";
import * as httpFetch from "@quorvane-ai/kiv-web-fetch-http";
import { Context } from "@quorvane-ai/trellon";
import TurndownService from "turndown";
import type { Measure } from "../measure.ts";

const SECTION = `<section class="entry"><h2>Green tea</h2><p>It is <em>steamed</em> soon after the harvest, which keeps its colour. <a href="/tea">More about it</a></p><ul><li>Sencha</li><li>Matcha</li></ul></section>`;
/**
 * Rounds up, so the HTML is at least as long as the cap: a cap of 1,000 and a section of 300
 * characters would give four sections.
 */
const PAGE = SECTION.repeat(Math.ceil(webTools.FETCH_OUTPUT_CHARS / SECTION.length));

export const measures: Measure[] = [
  {
    name: "web_fetch of a page at the output cap, text and meta / a bare fetch and one conversion",
    limit: 1.5,
    async prepare() {
      const site = await LocalSite.start({
        "/": ({ response }) => response.writeHead(200, { "content-type": "text/html" }).end(PAGE),
      });
      const root = new Context();
      // Loads the plugins one at a time, each awaited before the next.
      for (const plugin of [SystemPrompt, ToolsService, WebRuntime, httpFetch, webTools]) await root.plugin(plugin);
      const call: ToolCall = {
        type: "tool-call",
        id: ToolCallId("call"),
        name: "web_fetch",
        arguments: JSON.stringify({ url: site.origin }),
      };
      const converter = new TurndownService();
      return {
        floor: async () => converter.turndown(await (await fetch(site.origin)).text()),
        async work() {
          const { results } = await root.tools.execute({ calls: [call], signal: new AbortController().signal });
          const [block] = results[0]?.result.content ?? [];
          // The page itself has the heading as `<h2>`, so finding `##` shows that the text was
          // converted. A missing result or an error text fails here too, and isn't timed as a
          // quick success.
          if (block?.type !== "text" || !block.text.includes("## Green tea")) throw new Error("the page isn't read");
        },
        async end() {
          // The context goes first, so that the site is still there while the plugins shut down.
          await root.fiber.dispose();
          await site[Symbol.asyncDispose]();
        },
      };
    },
  },
];
