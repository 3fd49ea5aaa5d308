import { headOfText } from "@quorvane-ai/kiv-output-retention";

const MAX_QUERY_CHARS = 400;
const MAX_PASSES = 6;

/** A filler counts only before something else: a query that is nothing but one stays. */
const ENGLISH_FILLER = /^(?:please|(?:can|could) you|search (?:the web )?for|look up|find me|tell me about),? /i;
const CHINESE_FILLER = /^(?:请问|请?帮我|请?(?:搜索|查询|搜|查|找)一下)[，,：:]?(?=[^，,：:])/;

/** The query without the polite words before it, which engines would search for too. */
export function shapeQuery(written: string): string {
  let query = written.replaceAll(/\s+/g, " ").trim();
  for (let pass = 0; pass < MAX_PASSES; pass += 1) {
    const shorter = query.replace(ENGLISH_FILLER, "").trim().replace(CHINESE_FILLER, "").trim();
    if (shorter === query) break;
    query = shorter;
  }
  return headOfText(query, MAX_QUERY_CHARS).trim();
}

/** The words of a text. Chinese has no spaces, so each of its characters is one. */
export function tokensOf(text = ""): Set<string> {
  return new Set(text.toLowerCase().match(/[a-z\d]{2,}|[\u3400-\u9fff]/g));
}
