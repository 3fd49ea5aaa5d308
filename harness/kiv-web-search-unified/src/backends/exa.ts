/*
 * Sends a query to Exa as one remote MCP tool call and turns the plain text that comes back into
 * sources. A category may be picked from the query before the call. The read callback then cuts
 * the answer at its separators, and each block is read by the labels its lines start with.
 */
import type { WebSource } from "@quorvane-ai/kiv-web";
import { sourceOf } from "@quorvane-ai/kiv-web/wire";
import { defineBackend } from "./backend.ts";
import { mcpExchange } from "./mcp-call.ts";

/** The first that matches wins. */
const CATEGORIES = [
  { category: "github", signs: /\b(?:github|repo)\b|repository|开源项目|源码/ },
  { category: "research paper", signs: /\b(?:arxiv|paper)\b|论文|研究文献|preprint/ },
  { category: "news", signs: /\bnews\b|新闻|最新消息|动态/ },
];

export const exa = defineBackend("exa", { endpoint: "https://mcp.exa.ai/mcp" }, (search) => {
  const { query, limit, deepCoverage } = search;
  // Stays unset without deepCoverage. The patterns are written in lower case, hence the lowercased
  // query: "GitHub news" matches two rows and gets "github", which stands first.
  const category = deepCoverage && CATEGORIES.find(({ signs }) => signs.test(query.toLowerCase()))?.category;
  return mcpExchange(search, {
    backendId: "exa",
    toolName: "web_search_exa",
    args: { query, numResults: limit, ...(category && { category }) },
    read: (text) => text.split("\n\n---\n\n").map(sourceInBlock),
  });
});

/** A block has lines such as "Title: …", and last "Highlights:" with the page's own words. */
function sourceInBlock(block: string): WebSource | undefined {
  const lines = block.split("\n").map((line) => line.trim());
  const field = (name: string): string | undefined =>
    lines
      .find((line) => line.startsWith(name))
      ?.slice(name.length)
      .trim();
  const start = lines.findIndex((line) => line.startsWith("Highlights:"));
  // The label's own line may already hold text: "Highlights: a" followed by "b" gives "a b".
  const highlights = start < 0 ? [] : [field("Highlights:"), ...lines.slice(start + 1)];
  return sourceOf({
    url: field("URL:"),
    title: field("Title:"),
    snippet: highlights.filter(Boolean).join(" "),
    publishedAt: field("Published:"),
  });
}
