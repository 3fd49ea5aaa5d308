/*
 * Gives each tool the assistant can call one shape, a spec for the model and a `run` that yields
 * text. `runTool` finds the tool by its spec's name and turns an unknown name or a throw into
 * text, so the reply can go on. What comes from the web, and a feature's successful data, is
 * fenced as external material before the model sees it. Only the feature adapter passes on
 * dispatches and a fanout plan beside the text.
 */
import type { DispatchView, FanoutPlan } from "@plenvaro/api";
import type { JsonObject } from "@plenvaro/contracts";
import { EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import type { ToolCall, ToolSpec } from "@plenvaro/model-gateway";
import type { Report } from "../../assembly/server.ts";
import { READ_ATTACHMENT } from "../../attachments/index.ts";
import { attachmentOnce } from "../attachments/read-attachment.ts";
import type { ChatStore } from "../chat/chat-store.ts";
import type { AssistantPorts, AssistantTool, AssistantToolCall } from "../ports.ts";

/** How far after a file its related work is looked for. */
const RELATED_MESSAGES = 30;

const WEB_SEARCH: ToolSpec = {
  name: "web_search",
  description: "上网查最新的公开信息。",
  input_schema: { type: "object", properties: { query: { type: "string" } }, required: ["query"] },
};

export interface ToolOutcome {
  /** For the model. */
  text: string;
  dispatches?: DispatchView[];
  fanout?: FanoutPlan;
}

export interface ChatTool {
  spec: ToolSpec;
  run(input: JsonObject, turn: Omit<AssistantToolCall, "input">): ToolOutcome | Promise<ToolOutcome>;
}

/** Whatever goes wrong becomes a result that the model can act on. */
export async function runTool(
  tools: ChatTool[],
  { name, input }: ToolCall,
  turn: Omit<AssistantToolCall, "input">,
  report: Report,
): Promise<ToolOutcome> {
  const tool = tools.find(({ spec }) => spec.name === name);
  if (!tool) return { text: `unknown_tool：没有「${name}」这个工具。` };
  try {
    return await tool.run(input, turn);
  } catch (error) {
    // Once the turn is aborted a throw is expected, so only other failures are reported.
    if (!turn.signal.aborted) report(`the assistant's tool ${name}`, error);
    return { text: "tool_failed：这一步出错了，不知道做成没有。照实告诉用户，不要再试。" };
  }
}

export function attachmentTool(store: ChatStore, session_id: string): ChatTool {
  const historyFrom = (message_id: string) => {
    const message = store.message(message_id);
    // A message of another session gives the same empty history as an unknown id, so a call can't
    // reach files across chats.
    return message?.session_id === session_id ? store.messagesFrom(message, RELATED_MESSAGES) : [];
  };
  return { spec: READ_ATTACHMENT, run: (input) => ({ text: attachmentOnce(historyFrom, input) }) };
}

/** For one reply, which may search `most` times. */
export function webSearchTool(web: AssistantPorts["web"], most: number): ChatTool {
  // Lives as long as this tool object, so a tool shared between replies would share one limit.
  let searches = 0;
  return {
    spec: WEB_SEARCH,
    async run({ query }, { actor, signal }) {
      if (typeof query !== "string" || query.trim() === "") return { text: "invalid_input：query 要写上搜什么。" };
      if (searches === most) return { text: `search_limit：这一轮已经搜了 ${most} 次，用已有的结果回答。` };
      // Counted before the await, so parallel calls can't pass the limit together, and a failed
      // search counts too. With `most` at 2 the third real query gets `search_limit`, while blank
      // ones cost nothing.
      searches += 1;
      return { text: EXTERNAL_FENCE.fencePayload(await web.search(actor, query.trim(), signal)) };
    },
  };
}

export function featureTool(tool: AssistantTool): ChatTool {
  const { name, description, input_schema } = tool;
  return {
    spec: { name, description, input_schema },
    async run(input, turn) {
      const { dispatches, fanout, ...result } = await tool.run({ ...turn, input });
      // Only data of an "ok" result is fenced, with null for absent data. Any other status goes to
      // the model as JSON, without the dispatches and fanout taken out above.
      const text = result.status === "ok" ? EXTERNAL_FENCE.fencePayload(result.data ?? null) : JSON.stringify(result);
      return { text, dispatches, fanout };
    },
  };
}
