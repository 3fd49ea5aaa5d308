/*
 * Converts the runtime's messages, system text and tools into the client's conversation. What the
 * client can't represent is refused first, then the system messages at the start join the system
 * prompt, and the images of the remaining history are read. After that the history is converted in
 * order and without waiting, which lets tool results take their tool's name from the answer before
 * them. The digests found in earlier answers are returned beside the conversation.
 */
import {
  type CallOptions,
  type DeveloperMessage,
  LlmError,
  type ModelMessage,
  systemReminder,
  type ToolDeclaration,
} from "@quorvane-ai/kiv-llm";
import type {
  AssistantMessage,
  Conversation,
  Message,
  Model,
  PrefixDigests,
  TextBlock,
  Tool,
} from "@quorvane-ai/kiv-llm-client";
import { earlierAnswer } from "./assistant-history.ts";
import { unsupportedContent } from "./failure.ts";
import { flattenText, prepareInput, type RequestImages } from "./input-content.ts";

/**
 * The digests are keyed by the message objects inside the conversation, so a copy of a message no
 * longer finds its digest.
 */
export interface ConvertedRequest {
  readonly conversation: Conversation;
  readonly digests: PrefixDigests;
}

/** The runtime's request as the client's conversation. `onDegraded` hears of each replay state that can't be used. */
export async function convertRequest(
  { system = "", messages, tools: declared = [] }: CallOptions,
  model: Model,
  images: RequestImages,
  onDegraded: (reason: string) => void,
): Promise<ConvertedRequest> {
  // Runs over all messages before any image is read, so a refused request costs no reads.
  for (const message of messages) assertRepresentable(message);
  // The index is -1 when there are system messages alone or none at all. Everything then goes into
  // the prompt and the history is empty.
  const firstTurn = messages.findIndex(({ role }) => role !== "system");
  const leading = firstTurn === -1 ? messages : messages.slice(0, firstTurn);
  const history = messages.slice(leading.length);
  // Empty parts are dropped before joining, so "A", "" and "B" give "A", one blank line and "B".
  // If nothing is left, the prompt is omitted from the conversation.
  const systemPrompt = [system, ...leading.map(({ content }) => flattenText(content))].filter(Boolean).join("\n\n");
  const tools = declared.map(clientTool);
  const inputOf = await prepareInput(history, images);
  const digests = new Map<AssistantMessage, string>();
  // Filled while the history is walked. A tool result whose call didn't come earlier gets the name
  // "unknown".
  const toolNames = new Map<string, string>();

  const converted = history.flatMap((message): Message[] => {
    if (message.role === "user") return [{ role: "user", content: inputOf(message.content) }];
    if (message.role === "developer") return developerUpdate(message, tools);
    if (message.role === "system") return lateInstructions(flattenText(message.content), model);
    if (message.role === "tool") {
      const { toolCallId, isError = false } = message;
      const output = inputOf(message.content);
      // A result whose content converts to nothing still goes out, so that its call has an answer
      // in the conversation.
      const content = output.length > 0 ? output : [textBlock("(no output)")];
      return [{ role: "tool", toolCallId, toolName: toolNames.get(toolCallId) ?? "unknown", content, isError }];
    }
    const { message: answer, prefixDigest } = earlierAnswer(message, model.provider, onDegraded);
    if (prefixDigest !== undefined) digests.set(answer, prefixDigest);
    for (const block of answer.content) {
      if (block.type === "tool-call") toolNames.set(block.id, block.name);
    }
    return [answer];
  });
  const conversation = {
    ...(systemPrompt && { systemPrompt }),
    messages: converted,
    ...(tools.length > 0 && { tools }),
  };
  return { conversation, digests };
}

function assertRepresentable({ role, content }: ModelMessage): void {
  for (const { type } of content) {
    // Checked for the other roles here; a developer message turns these blocks into lists of tools
    // further below.
    if ((type === "tool-addition" || type === "tool-removal") && role !== "developer") {
      throw unsupportedContent("Tool-change blocks require developer role");
    }
    if (type === "image" && role !== "user" && role !== "tool") {
      throw unsupportedContent(`omni cannot represent an image in an in-history ${role} message`);
    }
    if (type !== "text" && role === "system")
      throw unsupportedContent("omni cannot represent non-text system messages");
  }
}

function developerUpdate(message: DeveloperMessage, tools: readonly Tool[]): Message[] {
  const content: TextBlock[] = [];
  const addedTools: Tool[] = [];
  const removedTools: { name: string }[] = [];
  for (const block of message.content) {
    if (block.type === "tool-addition") addedTools.push(declaredTool(tools, block.toolName));
    else if (block.type === "tool-removal") removedTools.push({ name: block.toolName });
    else if (block.type !== "text") throw unsupportedContent(`omni cannot represent developer content ${block.type}`);
    else if (block.text !== "") content.push(textBlock(block.text));
  }
  // An update without text or tool changes leaves no message behind. Empty text blocks were
  // skipped above and don't count.
  const isEmpty = content.length + addedTools.length + removedTools.length === 0;
  return isEmpty ? [] : [{ role: "system", content, addedTools, removedTools }];
}

function lateInstructions(text: string, { compat }: Model): Message[] {
  if (text === "") return [];
  // A model without this support gets the instructions at the same place in the history, as a user
  // message wrapped as a reminder.
  if (compat?.supportsMidConvoSystemMessages) return [{ role: "system", content: [textBlock(text)] }];
  return [{ role: "user", content: [textBlock(systemReminder(text))] }];
}

/**
 * An added tool must be among the request's own tools, because the update carries its whole
 * declaration. Removal needs just the name.
 */
function declaredTool(tools: readonly Tool[], name: string): Tool {
  const tool = tools.find((declared) => declared.name === name);
  if (tool !== undefined) return tool;
  throw new LlmError(`omni tool update references undeclared tool "${name}"`, "INVALID_REQUEST");
}

function clientTool({ name, description, parameters, deferLoading }: ToolDeclaration): Tool {
  return { name, description, parameters, ...(deferLoading && { deferLoading }) };
}

function textBlock(text: string): TextBlock {
  return { type: "text", text };
}
