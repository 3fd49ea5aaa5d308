/*
 * Gathers what the first model call of a reply needs. Position lines and earlier memories go into
 * the system prompt, while the time, web search state, facts and fresh memories form a tail on the
 * last history message. On the way the listener is told when web search or company knowledge was
 * wanted but can't be had.
 */
import { hasCjk } from "@plenvaro/contracts/text";
import type { ChatMessage } from "@plenvaro/model-gateway";
import { webSearchFacts } from "../chat/chat-facts.ts";
import type { Message } from "../chat/records.ts";
import { memoriesForPrompt } from "../memory/memories.ts";
import type { Conversation } from "../topics/topics.ts";
import type { ChatModel } from "./chat-model.ts";
import { chatHistory, withNotice } from "./history.ts";
import type { ReplyDeps } from "./reply-deps.ts";
import { systemPrompt } from "./system-prompt.ts";
import { attachmentTool, featureTool, webSearchTool, type ChatTool } from "./toolbox.ts";
import { turnTail, type Fact } from "./turn-tail.ts";
import type { ReplyRequest } from "./turn.ts";

/** The messages and tools with which a reply begins. The conversation ends with the question. */
export async function modelRequest(
  deps: ReplyDeps,
  request: ReplyRequest,
  { question, conversation, model }: { question: Message; conversation: Conversation; model: ChatModel },
): Promise<{ messages: ChatMessage[]; tools: ChatTool[] }> {
  const { actor, input, sink } = request;
  const { chats, ports, assistant, personal, clock } = deps;
  const { name: brandName, zone } = deps.brandFacts();
  const { available: offered, reason, max_searches: max } = webSearchFacts(ports);
  const on = offered && input.web_search === true;
  if (input.web_search && !offered) sink({ type: "notice", text: `这一轮没有联网：${reason ?? "联网搜索现在用不了"}` });

  // Run side by side; if either fails, the request fails and the model isn't asked.
  const [positionLines, facts] = await Promise.all([assistant.promptLines(actor), factsFor(deps, request, question)]);
  const { earlier, fresh } = memoriesForPrompt(personal, actor, conversation.segment);
  // Left out for a model that can't see images.
  const imagesOf = model.seesImages ? chats.store.imagesOf : undefined;
  const history = chatHistory(conversation.rows, { current: model.id, imagesOf });
  const web = { on, offered, max, locale: hasCjk(question.text) ? "zh" : "en" } as const;
  // The map below adds it to the last history message, so the conversation must end with the
  // question.
  const tail = turnTail({ now: clock.now(), zone, web, facts, memory: fresh });

  return {
    messages: [
      { role: "system", content: systemPrompt({ brandName, positionLines, memory: earlier, conversation }) },
      ...history.map((message) => (message === history.at(-1) ? withNotice(message, tail) : message)),
    ],
    tools: [
      ...ports.tools.map(featureTool),
      ...(on && ports.web ? [webSearchTool(ports.web, max)] : []),
      ...(chats.own(actor, input.session_id).has_attachments ? [attachmentTool(chats.store, input.session_id)] : []),
    ],
  };
}

async function factsFor(
  { ports }: ReplyDeps,
  { actor, input, sink }: ReplyRequest,
  question: Message,
): Promise<Fact[] | undefined> {
  // Undefined means that facts weren't asked for; an empty list means that they were and none
  // came, also when there is no knowledge port.
  if (!input.knowledge) return undefined;
  if (!ports.knowledge) sink({ type: "notice", text: "这个服务进程还没有公司资料可查" });
  const found = (await ports.knowledge?.facts(actor, question.text)) ?? [];
  // Numbered from 1 in the order found: two facts get 1 and 2.
  return found.map((fact, index) => ({ ...fact, n: index + 1 }));
}
