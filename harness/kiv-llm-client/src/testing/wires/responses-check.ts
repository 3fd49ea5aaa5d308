/*
 * Checks the body of a Responses request and fails with a message at the first rule it breaks. The
 * subscription's check applies its own stricter rules and then runs the general one, which covers
 * the members, the tools and the input items. The items are walked once, in order, with a set of
 * the calls that still wait for their output, so an output must come after its call and no call
 * may stay open at the end.
 */
import { check, list, record } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import type { JsonObject, JsonValue } from "@quorvane-ai/kiv-util-values";
import { checkMembers, IMAGE_URL, requiredText, seal, TOOL_NAME } from "../wire.ts";

/**
 * MEMBERS is built on this list, so a name added here is accepted by both checks.
 */
const SUBSCRIPTION_MEMBERS = `model instructions input tools tool_choice parallel_tool_calls reasoning store stream
  include prompt_cache_key text service_tier`;
const MEMBERS = `${SUBSCRIPTION_MEMBERS} max_output_tokens temperature top_p metadata user truncation
  prompt_cache_retention`;

export function checkResponsesRequest(body: JsonObject): void {
  checkMembers(body, MEMBERS, "request");
  requiredText(body.model, "model");
  // A missing or null limit counts as 16 and passes. 15 fails, and so does a value that isn't a
  // number, because NaN >= 16 is false.
  check(Number(body.max_output_tokens ?? 16) >= 16, "max_output_tokens: must be at least 16");
  checkTools(body.tools ?? []);
  if (typeof body.input !== "string") checkItems(list(body.input, "input"), body.model);
}

function checkTools(tools: JsonValue | undefined): void {
  for (const value of list(tools, "tools")) {
    const tool = record(value, "tools");
    // A web search tool has no name or parameters to check, so it skips the rules for functions.
    if (tool.type === "web_search") continue;
    checkMembers(tool, "type name description parameters strict defer_loading", "tools");
    check(tool.type === "function" && TOOL_NAME.test(requiredText(tool.name, "tools.name")), "tools: invalid name");
  }
}

/** The subscription's endpoint takes less, stores nothing and only streams. */
export function checkSubscriptionRequest(body: JsonObject): void {
  // The shorter list has to be checked here as well: the general check below would let
  // max_output_tokens or temperature through.
  checkMembers(body, SUBSCRIPTION_MEMBERS, "request");
  check(body.store === false, "Store must be set to false");
  check(body.stream === true, "Stream must be set to true");
  check(typeof body.instructions === "string" && body.instructions !== "", "Instructions are required");
  const roles = list(body.input, "input").map((item) => record(item, "input").role);
  check(!roles.includes("system"), "System messages are not allowed");
  checkResponsesRequest(body);
}

/** Reasoning that isn't stored travels in this form, which only its own model can open. */
export function encryptedReasoning(model: JsonValue | undefined, id: JsonValue | undefined): string {
  // The same model and id must give the same text each time, since checkItems computes it again
  // and compares.
  return `encrypted-${seal(model, id)}`;
}

function checkItems(items: readonly JsonValue[], model: JsonValue | undefined): void {
  check(items.length > 0, "input: must not be empty");
  // Ids of the calls without an output so far. Function calls and tool searches share the set.
  const open = new Set<string>();
  for (const [position, value] of items.entries()) {
    const place = `input[${position}]`;
    const item = record(value, place);
    if (item.type === "function_call") {
      checkMembers(item, "type id call_id name arguments status", place);
      const id = requiredText(item.call_id, `${place}.call_id`);
      // An id such as "a|b" fails for its bar. An id may come again once its output has closed the
      // first call.
      check(/^[\w-]{1,64}$/.test(id) && !open.has(id), `${place}.call_id: invalid id '${id}'`);
      check(typeof item.arguments === "string", `${place}.arguments: must be a string`);
      open.add(id);
    } else if (item.type === "function_call_output") {
      checkMembers(item, "type id call_id output status", place);
      const id = requiredText(item.call_id, `${place}.call_id`);
      // Set.delete tells whether the id was there, so this step both finds the call and closes it.
      // A second output for the same call fails.
      check(open.delete(id), `No tool call found for function call output with call_id ${id}.`);
      checkParts(item.output, "input_text", place);
    } else if (item.type === "additional_tools") {
      checkMembers(item, "type id role tools", place);
      check(item.role === "developer", `${place}.role: must be 'developer'`);
      checkTools(item.tools);
    } else if (item.type === "tool_search_call") {
      checkMembers(item, "type id call_id arguments execution status", place);
      open.add(requiredText(item.call_id, `${place}.call_id`));
    } else if (item.type === "tool_search_output") {
      checkMembers(item, "type id call_id tools execution status", place);
      check(open.delete(requiredText(item.call_id, `${place}.call_id`)), `${place}: no tool search call found`);
      checkTools(item.tools);
    } else if (item.type === "reasoning") {
      checkMembers(item, "type id summary content encrypted_content status", place);
      list(item.summary, `${place}.summary`);
      // Reasoning that was sealed for another model or under another id doesn't match, and neither
      // does an item without encrypted_content.
      check(item.encrypted_content === encryptedReasoning(model, item.id), `${place}: could not be decrypted`);
      const next = items[position + 1];
      // Reasoning can't be the last item or stand right before a user's message. A function call
      // after it passes, as its role is undefined.
      check(
        next !== undefined && record(next, place).role !== "user",
        `${place}: reasoning without its following item`,
      );
    } else {
      // Any other type, or none at all, is taken for a message, so it needs a valid role.
      checkMembers(item, "type id role content status phase", place);
      check(/^(?:user|assistant|system|developer)$/.test(requiredText(item.role, place)), `${place}: invalid role`);
      // What the model said goes back as output_text; the other roles send input_text.
      checkParts(item.content, item.role === "assistant" ? "output_text" : "input_text", place);
    }
  }
  check(open.size === 0, `No tool output found for function call ${[...open].join(", ")}.`);
}

function checkParts(content: JsonValue | undefined, textType: string, place: string): void {
  if (typeof content === "string") return;
  for (const value of list(content, place)) {
    const part = record(value, place);
    if (part.type === textType && typeof part.text === "string") continue;
    // Images pass only where input_text is expected, so an assistant's message can't hold one.
    check(part.type === "input_image" && textType === "input_text", `${place}: a part must be of type '${textType}'`);
    check(IMAGE_URL.test(requiredText(part.image_url, place)), `${place}: invalid image URL`);
  }
}
