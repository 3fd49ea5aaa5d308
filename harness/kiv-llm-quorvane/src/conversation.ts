/*
 * Rewrites a list of model messages as a system text and a list of turns in which user and
 * assistant alternate. System messages at the start are joined into the system text; later ones
 * become reminders within a user turn. Each remaining message is converted to blocks and added to
 * the last turn if the speaker is the same, or else opens a new one. Tool results are kept apart
 * inside a user turn until the end, when they are put in front. Content that has no place in the
 * protocol ends in an UNSUPPORTED_CONTENT error instead of being dropped.
 */
import {
  type CallOptions,
  type ContentBlock,
  type ImageBlock,
  LlmError,
  type ModelMessage,
  systemReminder,
  type ToolMessage,
} from "@quorvane-ai/kiv-llm";
import { WireCallIds } from "@quorvane-ai/kiv-llm/wire";
import { assistant, type ReplayDegraded } from "./assistant-blocks.ts";
import type { WireAssistantBlock, WireMessage, WireToolResult, WireUserBlock } from "./wire-block.ts";

/**
 * Leaves out tool results, so the compiler stops them from being put among the other content of a
 * turn, where their order would be lost.
 */
type PlainBlock = Exclude<WireUserBlock, WireToolResult>;
type ImageBlocks = (image: ImageBlock) => readonly PlainBlock[];

/** What the assistant or the user's side says until the other one has its turn. */
type Turn =
  | { readonly role: "assistant"; readonly content: WireAssistantBlock[] }
  | { readonly role: "user"; readonly results: WireToolResult[]; readonly content: PlainBlock[] };

/**
 * `system` is left out altogether when there is no text for it, and is never an empty string.
 */
export interface Conversation {
  readonly system?: string;
  readonly messages: readonly WireMessage[];
}

/**
 * The conversation as the API wants it: the system text apart, and user and assistant taking turns. Everybody but the
 * assistant speaks as the user. `imageBlocks` tells how an image is sent.
 */
export function conversationOf(
  options: Pick<CallOptions, "system" | "messages" | "model">,
  imageBlocks: ImageBlocks,
  onReplayDegrade: ReplayDegraded,
): Conversation {
  const { messages, model } = options;
  // Is -1 when all messages are system messages or there are none; then all of them are leading
  // and no turns arise.
  const firstOther = messages.findIndex((message) => message.role !== "system");
  const leading = messages.slice(0, firstOther === -1 ? messages.length : firstOther);
  // Blank parts are dropped before joining, so they leave no stray empty lines: "A", " " and "B"
  // give "A\n\nB".
  const system = [options.system ?? "", ...leading.map(textOf)].filter((text) => text.trim() !== "").join("\n\n");

  const turns: Turn[] = [];
  // One instance serves the whole conversation, because a tool result must name the same id as the
  // call that `assistant()` wrote earlier.
  const callIds = new WireCallIds();
  for (const message of messages.slice(leading.length)) {
    if (message.role === "assistant") {
      const content = assistant(message, model, callIds, onReplayDegrade);
      // A message without content opens no turn. The user messages before and after it then fall
      // into one turn, which keeps the roles alternating.
      if (content.length > 0) turnOf(turns, "assistant").content.push(...content);
    } else if (message.role === "tool") {
      // Added even when its content is empty, unlike other messages: the call still needs its
      // result.
      turnOf(turns, "user").results.push(toolResult(message, callIds, imageBlocks));
    } else {
      const content = message.role === "user" ? plainBlocks(message.content, imageBlocks) : reminders(message.content);
      if (content.length > 0) turnOf(turns, "user").content.push(...content);
    }
  }
  return { ...(system !== "" && { system }), messages: turns.map(wireMessage) };
}

/**
 * Answers the last turn if it has this role, or else appends a new one. For the roles user, tool,
 * assistant, tool this makes three turns: user, assistant, user.
 */
function turnOf<Role extends Turn["role"]>(turns: Turn[], role: Role): Extract<Turn, { role: Role }> {
  let turn = turns.at(-1);
  if (turn?.role !== role) {
    turn = role === "assistant" ? { role, content: [] } : { role: "user", results: [], content: [] };
    turns.push(turn);
  }
  return turn as Extract<Turn, { role: Role }>;
}

/** The API wants the results of tool calls before anything else that is said to the assistant. */
function wireMessage(turn: Turn): WireMessage {
  // If a user's text came before a tool result in the same turn, the result still goes first;
  // within each group the order stays.
  return turn.role === "assistant" ? turn : { role: "user", content: [...turn.results, ...turn.content] };
}

function toolResult(
  { toolCallId, content, isError }: ToolMessage,
  callIds: WireCallIds,
  imageBlocks: ImageBlocks,
): WireToolResult {
  return {
    type: "tool_result",
    tool_use_id: callIds.forResult(toolCallId),
    content: plainBlocks(content, imageBlocks),
    ...(isError === true && { is_error: true }),
  };
}

/**
 * Serves user messages and tool results alike. One image may become several blocks or none, as
 * `imageBlocks` decides.
 */
function plainBlocks(content: readonly ContentBlock[], imageBlocks: ImageBlocks): PlainBlock[] {
  return content.flatMap((block): readonly PlainBlock[] => {
    if (block.type === "image") return imageBlocks(block);
    if (block.type === "text") return textBlocks(block.text);
    throw new LlmError(`Quorvane Messages does not support ${block.type} content here`, "UNSUPPORTED_CONTENT");
  });
}

/** Instructions in the middle of the conversation. The protocol has no place of their own for them. */
function reminders(content: readonly ContentBlock[]): PlainBlock[] {
  return content.flatMap((block) => {
    // Blankness is tested before wrapping, because `textBlocks()` would see the wrapped reminder
    // and not the blank text inside it.
    if (block.type === "text") return block.text.trim() === "" ? [] : textBlocks(systemReminder(block.text));
    if (block.type === "tool-addition")
      return textBlocks(systemReminder(`The tool ${block.toolName} can be used now.`));
    if (block.type === "tool-removal") {
      return textBlocks(systemReminder(`The tool ${block.toolName} can't be used any more.`));
    }
    throw new LlmError(`Quorvane Messages does not support ${block.type} in an instruction`, "UNSUPPORTED_CONTENT");
  });
}

/** The API refuses blank text. */
function textBlocks(text: string): PlainBlock[] {
  // Only the test trims; text that is sent keeps its spaces and line breaks.
  return text.trim() === "" ? [] : [{ type: "text", text }];
}

/**
 * Stricter than `reminders()`: a tool addition or removal in a leading system message is an error
 * here, while later ones are put into words.
 */
function textOf(message: ModelMessage): string {
  return message.content
    .map((block) => {
      if (block.type === "text") return block.text;
      throw new LlmError(`Quorvane Messages does not support ${block.type} in the system text`, "UNSUPPORTED_CONTENT");
    })
    .join("\n\n");
}
