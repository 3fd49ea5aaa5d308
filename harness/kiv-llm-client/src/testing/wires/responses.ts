/*
 * Answers in the Responses format from a scripted reply. The events function runs one generator
 * per output item, passes its events on with the item's index, and collects the finished items in
 * an array that the caller owns. Both whole and stream use it, so the two forms can't drift apart;
 * finished then builds the final response around that array and is of use only once the events
 * have run out. The azure and subscription wires reuse all this with another path and another key
 * or check.
 */
import { randomUUID } from "node:crypto";
import { piecesOf } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import { isJsonObject, type JsonObject } from "@quorvane-ai/kiv-util-values";
import { argumentPieces, argumentsText, type Reply, type Words } from "../script.ts";
import { OPENAI_MANNERS, type Wire } from "../wire.ts";
import { checkResponsesRequest, checkSubscriptionRequest, encryptedReasoning } from "./responses-check.ts";

/** The events of one output item. It returns the finished item. */
type ItemEvents = AsyncGenerator<JsonObject, JsonObject, undefined> | Generator<JsonObject, JsonObject, undefined>;

export const responses: Wire = {
  ...OPENAI_MANNERS,
  name: "responses",
  path: /^\/responses$/,
  check: ({ body }) => checkResponsesRequest(body),

  async whole(reply, { body }) {
    const output: JsonObject[] = [];
    // Nobody reads these events. They are drained because running them is what fills the output
    // array.
    await Array.fromAsync(events(reply, body, output));
    return finished(reply, body, output);
  },

  stream(reply, { body }) {
    const output: JsonObject[] = [];
    const type = reply.stop === undefined ? "response.completed" : "response.incomplete";
    const error = { code: "server_error", message: "The server had an error" };
    return {
      content: events(reply, body, output),
      // This is a function because the final response needs the items that content pushes while it
      // is read. Called earlier, it would report a response without them.
      ending: () => [{ type, response: finished(reply, body, output) }],
      error: { type: "response.failed", response: { ...begun(body), status: "failed", error } },
    };
  },
};

export const azure: Wire = {
  ...responses,
  name: "azure",
  path: /^\/openai\/v1\/responses$/,
  // There is no fallback to the key reading of OPENAI_MANNERS, so a key in another header doesn't
  // count here.
  key: ({ headers }) => headers["api-key"]?.toString(),
};

export const subscription: Wire = {
  ...responses,
  name: "subscription",
  path: /^\/backend-api\/codex\/responses$/,
  // The spread copies the check of the plain wire, so this has to come after it.
  check: ({ body }) => checkSubscriptionRequest(body),
};

/** `output` collects the finished items. */
async function* events(reply: Reply, body: JsonObject, output: JsonObject[]): AsyncGenerator<JsonObject, void> {
  const { reasoning, text, citations, toolCalls } = reply;
  // Scripted citations are given out only if the request offers the web search tool.
  const searches =
    Array.isArray(body.tools) && body.tools.some((tool) => isJsonObject(tool) && tool.type === "web_search");
  // The array sets the order of the output: reasoning, text, calls. Generators don't start until
  // they are asked for a value, so no item begins before the one ahead of it is done. Citations
  // alone are enough for a message item, even if it then stays empty because the request has no
  // search tool.
  const items: ItemEvents[] = [
    ...(reasoning === undefined ? [] : [reasoned(reasoning, body)]),
    ...(text === undefined && citations === undefined ? [] : [spoken(text ?? [], searches ? citations : [])]),
    ...toolCalls.map(called),
  ];
  yield { type: "response.created", response: begun(body) };
  for (const [output_index, item] of items.entries()) {
    // The generator is stepped by hand because a for-await loop would drop its return value, which
    // is the finished item. Awaiting next() also suits the plain generators of the calls.
    let step = await item.next();
    for (; step.done !== true; step = await item.next()) yield { ...step.value, output_index };
    // The item is pushed before its closing event goes out, so a reader that has seen the event
    // finds it in the array.
    output.push(step.value);
    yield { type: "response.output_item.done", output_index, item: step.value };
  }
}

async function* reasoned(words: Words, { model, include }: JsonObject): AsyncGenerator<JsonObject, JsonObject> {
  const item = { type: "reasoning", id: `rs_${randomUUID()}`, summary: [] };
  const place = { item_id: item.id, summary_index: 0 };
  yield { type: "response.output_item.added", item };
  yield { type: "response.reasoning_summary_part.added", ...place, part: { type: "summary_text", text: "" } };
  let text = "";
  for await (const delta of piecesOf(words)) {
    text += delta;
    yield { type: "response.reasoning_summary_text.delta", ...place, delta };
  }
  // The sealed form is added only on request. Without it the item can't be sent back, as
  // checkItems would refuse it.
  const isWanted = Array.isArray(include) && include.includes("reasoning.encrypted_content");
  const summary = [{ type: "summary_text", text }];
  return { ...item, summary, ...(isWanted && { encrypted_content: encryptedReasoning(model, item.id) }) };
}

async function* spoken(words: Words, citations: Reply["citations"] = []): AsyncGenerator<JsonObject, JsonObject> {
  const item = { type: "message", id: `msg_${randomUUID()}`, role: "assistant", status: "in_progress", content: [] };
  const place = { item_id: item.id, content_index: 0 };
  yield { type: "response.output_item.added", item };
  yield { type: "response.content_part.added", ...place, part: { type: "output_text", text: "", annotations: [] } };
  let text = "";
  for await (const delta of piecesOf(words)) {
    text += delta;
    yield { type: "response.output_text.delta", ...place, delta };
  }
  const annotations: JsonObject[] = [];
  for (const { line, url, title = "" } of citations) {
    // Each citation becomes a line of the text itself and is streamed like the rest, so the deltas
    // still add up to the final text.
    const delta = `- ${line} ([source](${url}))\n`;
    // The range covers the link with its parentheses and leaves out the line break. With an empty
    // text, line "News" and url "u", the link starts at 7; the text grows to 21 characters, so the
    // end is 20, exclusive.
    const start_index = text.length + `- ${line} `.length;
    text += delta;
    annotations.push({ type: "url_citation", url, title, start_index, end_index: text.length - 1 });
    yield { type: "response.output_text.delta", ...place, delta };
  }
  return { ...item, status: "completed", content: [{ type: "output_text", text, annotations }] };
}

/**
 * The scripted call's id becomes call_id, which an output must name later. The item's own id is a
 * separate one that its delta events refer to. The pieces have to join up to the same text that
 * argumentsText gives for the finished item.
 */
function* called(call: Reply["toolCalls"][number]): Generator<JsonObject, JsonObject> {
  const item = { type: "function_call", id: `fc_${randomUUID()}`, call_id: call.id, name: call.name, arguments: "" };
  yield { type: "response.output_item.added", item };
  for (const delta of argumentPieces(call)) {
    yield { type: "response.function_call_arguments.delta", item_id: item.id, delta };
  }
  return { ...item, arguments: argumentsText(call), status: "completed" };
}

function begun({ model = null }: JsonObject): JsonObject {
  return { id: "resp_1", object: "response", created_at: 0, model, status: "in_progress", output: [] };
}

/**
 * The fields of begun are spread first, so that the status and output here replace its early ones.
 * Cached tokens are part of the input and aren't added again: input 100, cached 60 and output 7
 * give a total of 107.
 */
function finished({ stop, usage }: Reply, body: JsonObject, output: JsonObject[]): JsonObject {
  return {
    ...begun(body),
    output,
    status: stop === undefined ? "completed" : "incomplete",
    incomplete_details:
      stop === undefined ? null : { reason: stop === "length" ? "max_output_tokens" : "content_filter" },
    usage: {
      input_tokens: usage.input,
      input_tokens_details: { cached_tokens: usage.cached, cache_write_tokens: usage.cacheWrite },
      output_tokens: usage.output,
      total_tokens: usage.input + usage.output,
    },
  };
}
