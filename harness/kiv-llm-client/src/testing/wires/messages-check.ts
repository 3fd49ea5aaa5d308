/*
 * Checks a messages request, including the signatures on thinking that earlier answers handed out.
 * The places of system messages are judged on the full list, the rules shared with `requestFault`
 * on the dialogue alone, and then come the members of the blocks and the thinking. `signatureOf`
 * works out a signature from the request itself, so `checkThinking` can compute it again and
 * compare without any stored state.
 */
import { check, list, record, requestFault } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import { isJsonObject, type JsonObject, type JsonValue } from "@quorvane-ai/kiv-util-values";
import { checkMembers, requiredText, seal } from "../wire.ts";

const MEMBERS = `model messages max_tokens system stream tools tool_choice thinking output_config temperature top_p
  top_k stop_sequences metadata service_tier cache_control`;

/**
 * A block whose type isn't listed has no known members, so its `type` alone gets it refused.
 */
const MEMBERS_BY_BLOCK = new Map<JsonValue | undefined, string>([
  ["text", "type text citations cache_control"],
  ["image", "type source cache_control"],
  ["document", "type source title cache_control"],
  ["thinking", "type thinking signature"],
  ["redacted_thinking", "type data"],
  ["tool_use", "type id name input cache_control"],
  ["tool_result", "type tool_use_id content is_error cache_control"],
  ["tool_addition", "type tool cache_control"],
  ["tool_removal", "type tool cache_control"],
]);

export function checkMessagesRequest(body: JsonObject, betas: string): void {
  checkMembers(body, MEMBERS, "request");
  const messages = list(body.messages, "messages").map((message) => record(message, "messages"));
  checkSystemTurns(body, messages, betas);
  const dialogue = messages.filter(({ role }) => role !== "system");
  const fault = requestFault({ ...body, messages: dialogue.map(withoutRedacted) }, () => false);
  check(fault === undefined, fault ?? "");
  // One entry for each message, empty where the content is a string. The positions must stay in
  // step with `body.messages`, since `signatureOf` slices by them.
  const turns = messages.map(blocksOf);
  for (const block of turns.flat()) checkMembers(block, MEMBERS_BY_BLOCK.get(block.type) ?? "", "messages.content");
  // A system message at the end would hide the user's turn before it, which tells whether tool
  // calls are being answered. Dropping the last entry leaves the other positions as they are.
  checkThinking(body, messages.at(-1)?.role === "system" ? turns.slice(0, -1) : turns);
}

/**
 * What the server signs thinking with: one half for the model and the words, the other for all that stood before the
 * message at `position`, which by default is the answer.
 */
export function signatureOf(body: JsonObject, thinking: JsonValue | undefined, position?: number): string {
  // Without a position the slice takes all the messages. An answer to a request with one message
  // is signed over that message, and when it comes back at position 1, the slice up to 1 gives the
  // same text.
  const prefix = [body.system, body.tools, list(body.messages, "messages").slice(0, position)];
  // Cache marks move from request to request, and are no part of the prompt.
  const prompt = JSON.stringify(prefix, (name, value: unknown) => (name === "cache_control" ? undefined : value));
  // The halves are hex, so the dot between them is the only one and `checkThinking` can split
  // there.
  return `${seal(body.model, thinking)}.${seal(prompt)}`;
}

function checkSystemTurns({ tools = [] }: JsonObject, messages: readonly JsonObject[], betas: string): void {
  const names = new Set(list(tools, "tools").map((tool) => record(tool, "tools").name));
  for (const [position, message] of messages.entries()) {
    if (message.role !== "system") continue;
    const place = `messages.${position}`;
    // User, system, assistant passes, and so does a system message at the end. One at the start,
    // or two in a row, fails.
    const isInPlace =
      messages[position - 1]?.role === "user" && (messages[position + 1]?.role ?? "assistant") === "assistant";
    check(isInPlace, `${place}: a system message must follow a user message and precede the answer`);
    for (const { type, tool } of blocksOf(message).filter((block) => block.type !== "text")) {
      check(type === "tool_addition" || type === "tool_removal", `${place}: a system message can't hold this block`);
      check(betas.includes("mid-conversation-tool-changes"), `${place}: tool changes require their beta header`);
      check(names.has(record(tool, place).name), `${place}: the tool is not declared`);
    }
  }
}

/** The rules that this wire shares with Quorvane's don't know redacted thinking. */
function withoutRedacted(message: JsonObject): JsonObject {
  if (!Array.isArray(message.content)) return message;
  const isRedacted = (block: JsonValue): boolean => isJsonObject(block) && block.type === "redacted_thinking";
  // The filter works on a copy, because `signatureOf` later reads the same body and its prefix
  // includes the redacted blocks.
  return { ...message, content: message.content.filter((block) => !isRedacted(block)) };
}

function blocksOf({ content }: JsonObject): JsonObject[] {
  return Array.isArray(content) ? content.filter(isJsonObject) : [];
}

function checkThinking(body: JsonObject, turns: readonly JsonObject[][]): void {
  const mode = isJsonObject(body.thinking) ? body.thinking.type : "disabled";
  const isForced = isJsonObject(body.tool_choice) && body.tool_choice.type === "tool";
  check(mode === "disabled" || !isForced, "Thinking may not be enabled when tool_choice forces tool use.");
  // Under a budget, the turn whose tool calls are being answered has to keep its thinking, whatever has changed since.
  const isOpen = mode === "enabled" && turns.at(-1)?.every(({ type }) => type === "tool_result") === true;
  // `every` is also true for an empty list, which is what a plain string content gives, hence the
  // look at the length. With a question, an answer with calls and their results there are 3 turns,
  // and the open one is at position 1.
  const open = isOpen && turns.at(-1)?.length !== 0 ? turns.length - 2 : undefined;
  if (open !== undefined) {
    const opening = turns[open]?.[0]?.type;
    check(
      opening === "thinking" || opening === "redacted_thinking",
      `messages.${open}: Expected \`thinking\` as the first block`,
    );
  }
  for (const [position, blocks] of turns.entries()) {
    for (const { thinking, signature } of blocks.filter(({ type }) => type === "thinking")) {
      const [words, prefix] = requiredText(signature, `messages.${position}.thinking.signature`).split(".");
      const [dueWords, duePrefix] = signatureOf(body, thinking, position).split(".");
      check(words === dueWords, `messages.${position}: Invalid \`signature\` in \`thinking\` block`);
      // The open turn is spared this half, so the tools or the system prompt may change while its
      // calls are being answered. Its own words must still match. For other turns, a change in
      // anything before them breaks the signature, cache marks aside.
      check(position === open || prefix === duePrefix, `messages.${position}: thinking is bound to another prefix`);
    }
  }
}
