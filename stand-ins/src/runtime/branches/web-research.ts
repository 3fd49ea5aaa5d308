/*
 * A research question becomes at most two tool calls, a search and then a fetch of the first
 * source. `researchAsked` picks the query out of the text, or gives undefined where the request
 * doesn't allow the search tool. Whatever happens after that, the reply comes from
 * `renderWebAnswer`, with as much as is known by then.
 */
import { numberOf, recordOf, recordsOf, textOf } from "@plenvaro/contracts/lenient";
import type { RunRequest } from "@plenvaro/contracts/runs";
import { WEB_FETCH_TOOL, WEB_SEARCH_TOOL } from "../../direct/catalogue/tool-names.ts";
import { researchQueryIn } from "../../direct/scripted/brains.ts";
import { renderWebAnswer } from "../../direct/replies/web-answer.ts";
import { branch } from "../branch.ts";
import { callTool, mayCall } from "../stub-run.ts";

/** Searches, opens the first source and reports. */
export const webResearch = branch(researchAsked, async (run, query) => {
  const { data, failed } = await callTool(run, WEB_SEARCH_TOOL, { query });
  if (failed !== undefined) return renderWebAnswer({ query, sources: [], failed });
  const sources = recordsOf(recordOf(data).sources).map(({ url }) => ({ url: textOf(url) }));
  const url = sources[0]?.url;
  // With no usable address, or no right to fetch, the answer still lists the sources.
  if (!url || !mayCall(run.turn.request, WEB_FETCH_TOOL)) return renderWebAnswer({ query, sources });
  const page = await callTool(run, WEB_FETCH_TOOL, { url });
  // A page without a numeric status is reported with status 0.
  const status = numberOf(recordOf(page.data).statusCode) ?? 0;
  return renderWebAnswer({ query, sources, fetched: { url, status } });
});

function researchAsked(request: RunRequest, text: string): string | undefined {
  return mayCall(request, WEB_SEARCH_TOOL) ? researchQueryIn(text) : undefined;
}
