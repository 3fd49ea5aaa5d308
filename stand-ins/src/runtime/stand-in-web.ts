import { hash } from "node:crypto";

/** A domain that is reserved for examples: nobody can be sent to a real page. */
const HOST = "web.example.com";
const PAGE = new RegExp(String.raw`^https://${RegExp.escape(HOST)}/[0-9a-f]{8}/\d$`);

interface WebSource {
  [member: string]: string;
  url: string;
}

/** For the port `runs.webSearch`. Equal questions find equal pages. */
export function standInWebSearch(query: string): { sources: WebSource[]; truncated: false } {
  const key = hash("sha256", query).slice(0, 8);
  const sources = [1, 2, 3].map((n) => ({
    url: `https://${HOST}/${key}/${n}`,
    title: `${query}（来源 ${n}）`,
    snippet: `替身网页摘要 ${n}：关于「${query}」的公开信息。`,
  }));
  return { sources, truncated: false };
}

/** For a tool `web_fetch`. Only the pages of the search exist. */
export function standInWebFetch(url: string) {
  const exists = PAGE.test(url);
  const content = exists ? `替身网页正文：${url} 上的公开内容（模拟环境，不是真网页）。` : "Not Found";
  return { url, statusCode: exists ? 200 : 404, body: { kind: "text", content }, truncated: false };
}
