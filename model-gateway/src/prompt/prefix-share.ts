import { cutText, tailOfText } from "@plenvaro/contracts/text";
import type { ChatMessage, ToolSpec } from "../wire/chat-message.ts";
import { messageWire, staticPrefixLength } from "./static-prefix.ts";

/** The Quorvane API caches a prefix in whole units of this many tokens. */
export const QUORVANE_CACHE_UNIT_TOKENS = 64;
const EXCERPT_CHARS = 40;

export interface Prompt {
  messages: readonly ChatMessage[];
  tools?: readonly ToolSpec[];
}

export interface WireSpan {
  kind: "system" | "tools" | "message";
  /** Of the message, or of the tool. */
  index: number;
  label: string;
  start: number;
  /** Behind the separator. */
  end: number;
}

export interface WireRender {
  text: string;
  spans: WireSpan[];
  leading_system: number;
}

export interface PrefixShareReport {
  common_chars: number;
  total_chars: number;
  share: number;
  common_tokens_est: number;
  total_tokens_est: number;
  hit_tokens_est: number;
  static_equal: boolean;
  /** Where the newer request first differs, with its text on both sides of that place. */
  break?: { at: string; kind: WireSpan["kind"]; offset_in_span: number; before: string; after: string };
}

/** A request as one text, in the order in which a provider reads it: system messages, tools, conversation. */
export function renderWire({ messages, tools = [] }: Prompt): WireRender {
  const render: WireRender = { text: "", spans: [], leading_system: staticPrefixLength(messages) };
  const add = (kind: WireSpan["kind"], index: number, label: string, body: string): void => {
    const start = render.text.length;
    render.text += `${body}\n`;
    render.spans.push({ kind, index, label, start, end: render.text.length });
  };
  const numbered = [...messages.entries()];
  for (const [index, message] of numbered.slice(0, render.leading_system)) {
    add("system", index, `system#${index}`, messageWire(message));
  }
  for (const [index, tool] of tools.entries()) add("tools", index, `tool:${tool.name}`, toolWire(tool));
  for (const [index, message] of numbered.slice(render.leading_system)) {
    add("message", index, `${message.role}#${index}`, messageWire(message));
  }
  return render;
}

/** How much of a request a provider's cache can serve after the one before it. */
export function prefixShare(previous: Prompt, next: Prompt): PrefixShareReport {
  const older = renderWire(previous);
  const newer = renderWire(next);
  const { text } = newer;
  let common = 0;
  while (common < text.length && text[common] === older.text[common]) common += 1;

  const common_tokens_est = estimateWireTokens(text.slice(0, common));
  const report: PrefixShareReport = {
    common_chars: common,
    total_chars: text.length,
    share: text.length === 0 ? 1 : common / text.length,
    common_tokens_est,
    total_tokens_est: estimateWireTokens(text),
    hit_tokens_est: common_tokens_est - (common_tokens_est % QUORVANE_CACHE_UNIT_TOKENS),
    static_equal: staticEnd(older) === staticEnd(newer) && staticEnd(newer) <= common,
  };
  const span = newer.spans.find(({ end }) => common < end);
  if (!span) return report;
  const before = tailOfText(text.slice(0, common), EXCERPT_CHARS).toWellFormed();
  const after = cutText(text.slice(common), EXCERPT_CHARS).toWellFormed();
  return { ...report, break: { at: span.label, kind: span.kind, offset_in_span: common - span.start, before, after } };
}

function toolWire({ name, description, input_schema }: ToolSpec): string {
  return JSON.stringify({ name, description, input_schema });
}

function staticEnd({ spans }: WireRender): number {
  return spans.findLast(({ kind }) => kind !== "message")?.end ?? 0;
}

/** A Chinese character takes about twice the tokens of a Latin one. */
function estimateWireTokens(text: string): number {
  const wide = text.replaceAll(/\p{ASCII}+/gu, "").length;
  return Math.ceil((text.length - wide) * 0.3 + wide * 0.6);
}
