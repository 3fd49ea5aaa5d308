/*
 * Holds a chat completion request against the rules of the endpoint and stops at the first one it
 * breaks. `checkChatRequest` takes the members of the body first, then what depends on the model,
 * then the tools and at last the messages. `checkMessages` walks the conversation in order and
 * carries along the ids of the tool calls that still wait for an answer. Tools can stand in the
 * body or in a system message, and `checkTools` serves both places.
 */
import { check, list, record } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import type { JsonObject, JsonValue } from "@quorvane-ai/kiv-util-values";
import { checkMembers, IMAGE_URL, requiredText, TOOL_NAME } from "../wire.ts";

/** OpenAI's own, and the switches for thinking that compatible providers add. */
const MEMBERS = `model messages stream stream_options tools tool_choice parallel_tool_calls max_tokens
  max_completion_tokens temperature top_p seed stop n user metadata store response_format reasoning_effort
  presence_penalty frequency_penalty prompt_cache_key prompt_cache_retention thinking enable_thinking`;

/**
 * A role without an entry is refused in `checkMessages`. Only a system message may bring tools,
 * and only an assistant message may bring calls.
 */
const MEMBERS_BY_ROLE = new Map([
  ["system", "role content name tools"],
  ["developer", "role content name"],
  ["user", "role content name"],
  ["assistant", "role content name refusal tool_calls reasoning_content"],
  ["tool", "role content name tool_call_id"],
]);

export function checkChatRequest(body: JsonObject): void {
  checkMembers(body, MEMBERS, "request");
  // The pattern is tied to the start of the name: "o3-mini" and "gpt-5.1" fall under the stricter
  // rules, "gpt-4o" does not.
  if (/^(?:o\d|gpt-5|gpt-6)/.test(requiredText(body.model, "model"))) {
    check(body.max_tokens === undefined, "'max_tokens' is not supported with this model: use 'max_completion_tokens'");
    // A temperature left out counts as 1, so it passes just as an explicit 1 does.
    check((body.temperature ?? 1) === 1, "'temperature' only supports the default value with this model");
  }
  check(body.stream_options === undefined || body.stream === true, "'stream_options' is only allowed with 'stream'");
  checkTools(body);
  checkMessages(list(body.messages, "messages"));
}

/**
 * For a system message `choice` is undefined, since `checkMembers` has already refused a
 * `tool_choice` there.
 */
function checkTools({ tools, tool_choice: choice }: JsonObject): void {
  if (tools === undefined) {
    check(choice === undefined, "'tool_choice' is only allowed when 'tools' are specified");
    return;
  }
  const names = list(tools, "tools").map((tool) => {
    check(record(tool, "tools").type === "function", "tools: type must be 'function'");
    const declared = record(record(tool, "tools").function, "tools.function");
    checkMembers(declared, "name description parameters strict", "tools.function");
    return toolName(declared.name);
  });
  check(names.length > 0, "tools: must not be empty");
  check(new Set(names).size === names.length, "tools: names must be unique");
  // A choice given as a string names no tool, so there is nothing to look up. An object must name
  // one of the declared tools.
  if (choice === undefined || typeof choice === "string") return;
  const forced = toolName(record(record(choice, "tool_choice").function, "tool_choice.function").name);
  check(names.includes(forced), `tool_choice: no tool is named '${forced}'`);
}

function checkMessages(messages: readonly JsonValue[]): void {
  check(messages.length > 0, "messages: at least one message is required");
  // The ids of the latest calls that have no tool message yet.
  let open = new Set<string>();
  const checkAnswered = (): void =>
    check(open.size === 0, `these tool_call_ids did not have response messages: ${[...open].join(", ")}`);
  for (const [position, value] of messages.entries()) {
    const place = `messages.${position}`;
    const message = record(value, place);
    const role = requiredText(message.role, `${place}.role`);
    check(MEMBERS_BY_ROLE.has(role), `${place}: '${role}' is no role`);
    checkMembers(message, MEMBERS_BY_ROLE.get(role) ?? "", place);
    if (message.tools === undefined) checkContent(message, place);
    else checkTools(message);
    if (role === "tool") {
      const id = requiredText(message.tool_call_id, `${place}.tool_call_id`);
      // `delete` is true once for each open id, so an unknown id and a second answer to the same
      // call both fail. Calls a and b may be answered as b, then a.
      check(open.delete(id), `${place}: a message with role 'tool' must answer a preceding 'tool_calls': ${id}`);
    } else {
      // This has to come before `open` is replaced, or the ids that still wait would be lost
      // unnoticed.
      checkAnswered();
      open = callIds(message.tool_calls, place);
    }
  }
  // The loop looks for unanswered calls when the next message of another role comes. Calls at the
  // very end of the conversation are caught here.
  checkAnswered();
}

function checkContent({ role, content = null, tool_calls: calls }: JsonObject, place: string): void {
  // Content left out is read as null, which passes here only beside tool calls.
  if (typeof content === "string" || (content === null && calls !== undefined)) return;
  for (const value of list(content, `${place}.content`)) {
    const part = record(value, `${place}.content`);
    // A text part whose `text` is no string falls through to the next check and fails there by its
    // type.
    if (part.type === "text" && typeof part.text === "string") continue;
    check(part.type === "image_url", `${place}: a part must be of type 'text' or 'image_url'`);
    check(role === "user", `${place}: image URLs are only allowed for messages with role 'user'`);
    check(IMAGE_URL.test(requiredText(record(part.image_url, place).url, place)), `${place}: invalid image URL`);
  }
}

/**
 * Messages without calls give an empty set, so the caller can use this for every role but "tool".
 */
function callIds(calls: JsonValue | undefined, place: string): Set<string> {
  if (calls === undefined) return new Set();
  const ids = list(calls, `${place}.tool_calls`).map((value) => {
    const call = record(value, `${place}.tool_calls`);
    const { name, arguments: input } = record(call.function, `${place}.tool_calls.function`);
    toolName(name);
    // The arguments have to be a string, as the wire carries them as text and not as an object.
    // Whether that text parses isn't asked here.
    check(call.type === "function" && typeof input === "string", `${place}: a call needs its type and its arguments`);
    return requiredText(call.id, `${place}.tool_calls.id`);
  });
  check(ids.length > 0, `${place}.tool_calls: must not be empty`);
  check(
    ids.every((id) => id.length <= 40),
    `${place}.tool_calls.id: string too long`,
  );
  check(new Set(ids).size === ids.length, `${place}.tool_calls: ids must be unique`);
  return new Set(ids);
}

function toolName(value: JsonValue | undefined): string {
  const name = requiredText(value, "function.name");
  check(TOOL_NAME.test(name), `function.name: '${name}' does not match ${TOOL_NAME.source}`);
  return name;
}
