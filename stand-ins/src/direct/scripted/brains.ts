/*
 * Plays the model's part by rule, for web research and for the last words of a run that is out of
 * budget. No state is kept between turns: each call works out from the messages which tool results
 * exist, then asks for a search, asks for a fetch or writes the report. Failed results stay in the
 * conversation as marked text, and isFailureText tells them from usable ones.
 */
import { cutText } from "@plenvaro/contracts/text";
import { chatContentText, type ChatMessage, type ToolSpec } from "@plenvaro/model-gateway";
import { WEB_FETCH_TOOL, WEB_SEARCH_TOOL } from "../catalogue/tool-names.ts";
import { threadBody } from "../prompt/context-items.ts";
import { renderWebAnswer } from "../replies/web-answer.ts";
import { BUDGET_KINDS, NOTHING_FOUND, renderWrapUp, wrapUpPrompt } from "../replies/wrap-up.ts";
import { isFailureText } from "../results/tool-result-content.ts";
import type { ScriptStep } from "./scripted-provider.ts";

const RESEARCH_ASK =
  /(?:帮我|请)?(?:上网|网上)?(?:搜一下|搜索|搜搜|查一查|调研一下|调研|上网查)|\b(?:search (?:the web )?for|research|look up)\b/i;
const LONGEST_QUERY = 120;
/**
 * Stops at quotes, backslashes and angle brackets, so an address inside JSON text ends where its
 * string does.
 */
const URL_IN_TEXT = /https?:\/\/[^\s"\\<>]+/g;
const WEB_WRAP_UP_MISSING_FETCH = "来源还没来得及点开细看";

/** Searches, opens the first source and reports. Nothing when the turn asks for no research. */
export function webBrainTurn(messages: ChatMessage[], tools: ToolSpec[] = []): ScriptStep | undefined {
  const query = researchQueryOf(messages, tools);
  if (query === undefined) return undefined;
  const search = toolTexts(messages, WEB_SEARCH_TOOL).at(-1);
  if (search === undefined) return { tool_calls: [{ name: WEB_SEARCH_TOOL, input: { queries: [query] } }] };
  if (isFailureText(search)) return { text: renderWebAnswer({ query, sources: [], failed: "网页搜索没走通" }) };

  const sources = sourcesIn(search);
  const url = sources[0]?.url;
  const page = toolTexts(messages, WEB_FETCH_TOOL).at(-1);
  // A failed fetch also makes page defined, so the same page isn't asked for again.
  if (url && page === undefined && offers(tools, WEB_FETCH_TOOL)) {
    return { tool_calls: [{ name: WEB_FETCH_TOOL, input: { url } }] };
  }
  // Status 0 marks a failed fetch: it lies outside 200 to 299, so the report says that the page
  // didn't open.
  const fetched = url && page !== undefined ? { url, status: isFailureText(page) ? 0 : 200 } : undefined;
  return { text: renderWebAnswer({ query, sources, fetched }) };
}

/** Answers the wrap-up prompt of a run that is out of budget. Nothing for any other last message. */
export function wrapUpBrainTurn(messages: ChatMessage[], tools: ToolSpec[] = []): ScriptStep | undefined {
  const last = messages.at(-1);
  // The whole content has to equal the prompt, so a message that merely quotes it is not answered
  // here.
  const which = BUDGET_KINDS.find((kind) => last?.role === "user" && last.content === wrapUpPrompt(kind));
  if (!which) return undefined;
  const succeeded = (tool?: string): string[] => toolTexts(messages, tool).filter((text) => !isFailureText(text));
  const query = researchQueryOf(messages, tools);
  if (query === undefined) {
    const read = succeeded().length;
    return { text: renderWrapUp({ which, body: read > 0 ? `读过 ${read} 份材料。` : NOTHING_FOUND }) };
  }
  const sources = sourcesIn(succeeded(WEB_SEARCH_TOOL).at(-1) ?? "");
  const opened = succeeded(WEB_FETCH_TOOL).length > 0;
  const fetched = opened && sources[0] ? { url: sources[0].url, status: 200 } : undefined;
  const missing = !opened && offers(tools, WEB_FETCH_TOOL) ? WEB_WRAP_UP_MISSING_FETCH : undefined;
  return { text: renderWrapUp({ which, body: renderWebAnswer({ query, sources, fetched }), missing }) };
}

function researchQueryOf(messages: ChatMessage[], tools: ToolSpec[]): string | undefined {
  return offers(tools, WEB_SEARCH_TOOL) ? researchQueryIn(threadBody(messages)) : undefined;
}

/** The first line that asks for research, without the words that ask. */
export function researchQueryIn(text: string): string | undefined {
  const line = text.split("\n").find((one) => RESEARCH_ASK.test(one));
  if (line === undefined) return undefined;
  // "帮我搜一下：露营灯。" loses the asking words, then the colon and the full stop, and gives "露营灯".
  const topic = cutText(line.replace(RESEARCH_ASK, ""), LONGEST_QUERY).replace(/^[\s：:，,]+|[\s。？！.?!]+$/g, "");
  // A line with nothing but the asking words leaves no topic and is searched as it stands.
  return topic || line.trim();
}

function offers(tools: ToolSpec[], name: string): boolean {
  return tools.some((tool) => tool.name === name);
}

function toolTexts(messages: ChatMessage[], tool: string | undefined): string[] {
  return messages
    .filter(({ role, name }) => role === "tool" && (tool === undefined || name === tool))
    .map(({ content }) => chatContentText(content));
}

function sourcesIn(text: string): { url: string }[] {
  // match gives null when there is no address, and a Set made from null is empty. Repeats go and
  // first-seen order stays, so sources[0] is the first address in the text.
  return [...new Set(text.match(URL_IN_TEXT))].map((url) => ({ url }));
}
