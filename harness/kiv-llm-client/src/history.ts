import { WireCallIds, wireToolName } from "@quorvane-ai/kiv-llm/wire";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import { COMPAT_GATES, type CompatSwitch } from "./compat.ts";
import type {
  AnswerBlock,
  AssistantMessage,
  Conversation,
  ImageBlock,
  InputBlock,
  Message,
  SystemMessage,
  Tool,
} from "./conversation.ts";
import { parseObject } from "./json-members.ts";
import type { Model } from "./model.ts";
import { withClosedRounds } from "./tool-rounds.ts";

const UNSEEN_IMAGE: InputBlock = { type: "text", text: "(an image that this model can't see)" };

/** Stands where a wire insists on a user's turn and the history has none. */
export const FILLER_TEXT = "(continue)";

const LATE_TOOL_SWITCHES: readonly CompatSwitch[] = [
  "supportsMidConvoToolChanges",
  "supportsMidConvoToolAdditions",
  "supportsAdditionalTools",
  "supportsToolSearch",
];

/**
 * A history as this model can take it, whoever produced it: with valid tool names and unique call ids, every call
 * answered, without blank texts, and without signatures that aren't its own. What stands before an answer doesn't
 * depend on what follows it, so that a growing conversation keeps its prefix.
 */
export function historyFor(model: Model, messages: readonly Message[], longestCallId: number): Message[] {
  const ids = new WireCallIds(longestCallId);
  return withClosedRounds(messages).map((message): Message => {
    if (message.role === "assistant") return answerFor(model, message, ids);
    if (message.role === "system") return instructionsFor(model, message);
    const content = message.content.filter(hasWords).map((block) => visibleTo(model, block));
    if (message.role === "user") return { ...message, content };
    return {
      ...message,
      content,
      toolCallId: ids.forResult(message.toolCallId),
      toolName: wireToolName(message.toolName ?? ""),
    };
  });
}

/** Whether tools can join in the middle of a conversation with this model. */
export function takesLateTools(model: Model): boolean {
  return isOn(model, "supportsMidConvoSystemMessages") && LATE_TOOL_SWITCHES.some((name) => isOn(model, name));
}

/** The tools that are declared ahead of the history, on wires where a later one brings its declaration along. */
export function leadingTools(model: Model, { tools = [] }: Conversation): readonly Tool[] {
  return takesLateTools(model) ? tools.filter(({ deferLoading }) => !deferLoading) : tools;
}

/** Instructions as the text of a user message, which the text itself can't close early. */
export function systemReminder(text: string): string {
  return `<system-reminder>\n${text.replaceAll("</system-reminder>", "<\\/system-reminder>")}\n</system-reminder>`;
}

/**
 * The arguments of a call as an object. Those that were cut short or are no object stay readable for the model;
 * refusing them would block every later request of the conversation.
 */
export function toolInput(text: string, unparsedKey = "arguments"): JsonObject {
  return text.trim() === "" ? {} : (parseObject(text) ?? { [unparsedKey]: text });
}

export function joinedText(blocks: readonly (InputBlock | AnswerBlock)[]): string {
  return blocks.flatMap((block) => (block.type === "text" ? block.text : [])).join("\n");
}

export function dataUrl({ mediaType, data }: ImageBlock): string {
  return `data:${mediaType};base64,${data}`;
}

function answerFor(model: Model, message: AssistantMessage, ids: WireCallIds): AssistantMessage {
  const isOwn = message.api === model.api && message.model === model.id;
  const content = message.content
    .map((block) => (isOwn ? block : { ...block, signature: undefined }))
    .filter((block) => (block.type === "thinking" ? Boolean(block.signature) : hasWords(block)))
    .map((block) =>
      block.type === "tool-call" ? { ...block, id: ids.forCall(block.id), name: wireToolName(block.name) } : block,
    );
  return { ...message, content };
}

function instructionsFor(model: Model, message: SystemMessage): Message {
  const content = message.content.filter(hasWords);
  if (takesLateTools(model)) return { ...message, content };
  if (isOn(model, "supportsMidConvoSystemMessages")) return { role: "system", content };
  return { role: "user", content: content.map(({ text }) => ({ type: "text", text: systemReminder(text) })) };
}

/** A switch of another protocol counts for nothing. */
function isOn({ api, compat }: Model, name: CompatSwitch): boolean {
  return compat?.[name] === true && name in COMPAT_GATES[api];
}

function hasWords(block: InputBlock | AnswerBlock): boolean {
  return block.type !== "text" || block.text.trim() !== "";
}

function visibleTo({ input }: Model, block: InputBlock): InputBlock {
  return block.type === "image" && !input.includes("image") ? UNSEEN_IMAGE : block;
}
