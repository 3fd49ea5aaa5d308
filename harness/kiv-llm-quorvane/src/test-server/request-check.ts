/*
 * Holds the body of a model call to the conversation rules of the API, so that a test notices when
 * a harness sends a malformed one. Settings are checked first, then the messages in order, and the
 * first broken rule ends the check by throwing a RequestFault, which requestFault turns into a
 * plain message. What ties one message to the next is the list of open tool_use ids. ModelServer
 * asks before it takes an entry from its script, so a refused request uses none up.
 */
import { isJsonObject, type JsonObject, type JsonValue } from "@quorvane-ai/kiv-util-values";
import { jsonText } from "../json-text.ts";

const TOOL_NAME = /^[\w-]{1,128}$/;
const TOOL_USE_ID = /^[\w-]{1,64}$/;
const BLOCKS_BY_ROLE: Readonly<Record<string, readonly string[]>> = {
  user: ["text", "image", "document", "tool_result"],
  assistant: ["text", "thinking", "tool_use"],
};

/** What the model API would refuse about a request, if anything. */
export function requestFault(body: JsonObject, hasFile: (id: string) => boolean): string | undefined {
  try {
    checkSettings(body);
    checkMessages(list(body.messages, "messages"), hasFile);
    return undefined;
  } catch (fault) {
    // Only a broken rule becomes a message. Anything else, such as a TypeError in the checks
    // themselves, goes on to the caller.
    if (fault instanceof RequestFault) return fault.message;
    throw fault;
  }
}

export class RequestFault extends Error {}

function checkSettings({ model, max_tokens, temperature, thinking, tools = [], system = "" }: JsonObject): void {
  check(typeof model === "string" && model !== "", "model: a model id is required");
  check(Number.isSafeInteger(max_tokens) && Number(max_tokens) > 0, "max_tokens: must be a positive integer");
  if (typeof system !== "string") list(system, "system").forEach((block) => checkText(record(block, "system")));
  if (thinking !== undefined && record(thinking, "thinking").type === "enabled") {
    const budget = Number(record(thinking, "thinking").budget_tokens);
    // A missing budget becomes NaN and fails this comparison too. With max_tokens 4096 the budget
    // may run from 1024 to 4095; with max_tokens 1024 none fits.
    check(budget >= 1024, "thinking.budget_tokens: must be at least 1024");
    check(budget < Number(max_tokens), "thinking.budget_tokens: must be less than max_tokens");
    check(temperature === undefined || temperature === 1, "temperature: may only be 1 when thinking is enabled");
  }
  const names = list(tools, "tools").map((tool) => record(tool, "tools"));
  for (const { name, type, input_schema } of names) {
    check(TOOL_NAME.test(jsonText(name)), `tools: ${JSON.stringify(name)} is no tool name`);
    // The tools that the server runs itself have a type instead of a schema.
    if (type === undefined) check(record(input_schema, "input_schema").type === "object", "input_schema: no object");
  }
  // A repeated name makes the set smaller than the list: a, b, a gives 2 against 3.
  check(new Set(names.map(({ name }) => name)).size === names.length, "tools: names must be unique");
}

function checkMessages(messages: readonly JsonValue[], hasFile: (id: string) => boolean): void {
  check(messages.length > 0, "messages: at least one message is required");
  const used = new Set<string>();
  // The ids that the previous message left to be answered. An assistant message with the tool_use
  // toolu_1 sets it to that one id, and the user message after it must bring the result. It is
  // empty again after a user message, which can't hold a tool_use.
  let open: string[] = [];
  for (const [position, message] of messages.entries()) {
    const place = `messages.${position}`;
    const { role, content } = record(message, place);
    check(role === (position % 2 === 0 ? "user" : "assistant"), `${place}: roles must alternate, beginning with user`);
    const blocks = typeof content === "string" ? [{ type: "text", text: content }] : list(content, place);
    check(blocks.length > 0, `${place}: content must not be empty`);
    const checked = blocks.map((block) => checkBlock(record(block, place), jsonText(role), place, hasFile));
    open = checkToolUses(checked, open, place);
    // Each id is added as soon as it has passed, so a repeat within one message is found as well
    // as one across messages.
    for (const id of open) {
      check(TOOL_USE_ID.test(id), `${place}: tool_use id ${JSON.stringify(id)} should match ${TOOL_USE_ID.source}`);
      check(!used.has(id), `${place}: tool_use ids must be unique`);
      used.add(id);
    }
  }
  // After the last message nothing can bring a result any more. A conversation that ends with an
  // assistant text passes.
  check(open.length === 0, `tool_use ids without tool_result at the end: ${open.join(", ")}`);
}

function checkBlock(block: JsonObject, role: string, place: string, hasFile: (id: string) => boolean): JsonObject {
  const { type, source, content = [], id, name, input } = block;
  check(
    BLOCKS_BY_ROLE[role]?.includes(jsonText(type)) === true,
    `${place}: ${role} messages can't hold ${jsonText(type)}`,
  );
  if (type === "text") checkText(block);
  if (type === "thinking") check(typeof block.thinking === "string", `${place}: thinking must be a text`);
  if (type === "image") checkImage(record(source, place), hasFile);
  if (type === "tool_use") {
    check(typeof id === "string" && TOOL_NAME.test(jsonText(name)), `${place}: tool_use needs an id and a name`);
    record(input, `${place}: tool_use.input`);
  }
  if (type === "tool_result" && typeof content !== "string") {
    // The parts of a tool result follow the rules for user messages: a text or an image may stand
    // there, thinking may not.
    for (const part of list(content, place)) checkBlock(record(part, place), "user", place, hasFile);
  }
  return block;
}

/** The ids that the next message has to answer. */
function checkToolUses(blocks: readonly JsonObject[], open: readonly string[], place: string): string[] {
  const results = blocks.filter(({ type }) => type === "tool_result");
  // As many leading blocks as there are results must be results. For a text followed by one
  // result, the first block is the text, so the check fails.
  check(
    blocks.slice(0, results.length).every(({ type }) => type === "tool_result"),
    `${place}: tool_result blocks come first`,
  );
  const answered = results.map((block) => jsonText(block.tool_use_id));
  const missing = open.filter((id) => !answered.includes(id));
  check(missing.length === 0, `${place}: tool_use ids without tool_result in the next message: ${missing.join(", ")}`);
  // An id is strange when nobody asked for it or when it is answered twice: in toolu_1, toolu_1
  // the second stands at position 1, but indexOf finds 0.
  const strange = answered.filter((id, position) => !open.includes(id) || answered.indexOf(id) !== position);
  check(strange.length === 0, `${place}: tool_result without a tool_use before it: ${strange.join(", ")}`);
  return blocks.flatMap(({ type, id }) => (type === "tool_use" ? jsonText(id) : []));
}

function checkText({ text }: JsonObject): void {
  check(typeof text === "string" && text.trim() !== "", "text content blocks must contain non-whitespace text");
}

function checkImage({ type, data, media_type, file_id }: JsonObject, hasFile: (id: string) => boolean): void {
  if (type === "file") {
    check(hasFile(jsonText(file_id)), `File not found: ${jsonText(file_id)}`);
    return;
  }
  check(type === "base64" && typeof data === "string" && data !== "", "image.source: needs base64 data or a file");
  check(/^image\/(png|jpeg|webp|gif)$/.test(jsonText(media_type)), "image.source.media_type: not supported");
}

export function record(value: JsonValue | undefined, place: string): JsonObject {
  check(isJsonObject(value), `${place}: must be an object`);
  return value as JsonObject;
}

export function list(value: JsonValue | undefined, place: string): JsonValue[] {
  check(Array.isArray(value), `${place}: must be a list`);
  return value as JsonValue[];
}

/**
 * This is no assertion function, so the compiler narrows nothing after a call. That is why record
 * and list cast what they return.
 */
export function check(holds: boolean, message: string): void {
  if (!holds) throw new RequestFault(message);
}
