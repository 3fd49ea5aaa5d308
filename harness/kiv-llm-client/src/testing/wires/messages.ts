/*
 * Lets a test server answer in the Messages format from a scripted reply. Both forms of the answer
 * turn the reply into a ModelAnswer with answerOf and leave its shape to the imported helpers;
 * whole then patches the finished message, while stream patches the events as they pass. What gets
 * patched is the same in both: the prompt's token counts, and a signature computed from the
 * request and the thinking.
 */
import {
  check,
  contentEvents,
  endEvents,
  list,
  type ModelAnswer,
  record,
  wholeMessage,
} from "@quorvane-ai/kiv-llm-quorvane/test-server";
import { isJsonObject, type JsonObject } from "@quorvane-ai/kiv-util-values";
import type { Reply } from "../script.ts";
import { OPENAI_MANNERS, type Wire } from "../wire.ts";
import { checkMessagesRequest, signatureOf } from "./messages-check.ts";

/** Anthropic's wire. Quorvane's follows it, so the events are the same; the signatures here are real ones. */
export const messages: Wire = {
  name: "messages",
  path: /^\/messages$/,
  key: (request) => request.headers["x-api-key"]?.toString() ?? OPENAI_MANNERS.key(request),
  errorBody: ({ type = "invalid_request_error", message }) => ({ type: "error", error: { type, message } }),

  check({ headers, body }) {
    check(headers["anthropic-version"] !== undefined, "anthropic-version: header is required");
    // Without the beta header this passes the text "undefined", so the checker gets a string
    // either way.
    checkMessagesRequest(body, String(headers["anthropic-beta"]));
  },

  async whole(reply, { body }) {
    const message = await wholeMessage(answerOf(reply), body.model);
    const content = list(message.content, "content").map((value) => {
      const block = record(value, "content");
      return block.type === "thinking" ? { ...block, signature: signatureOf(body, block.thinking) } : block;
    });
    return { ...message, content, usage: { ...promptUsage(reply), output_tokens: reply.usage.output } };
  },

  stream: (reply, { body }) => ({
    content: signedEvents(reply, body),
    ending: () => endEvents(answerOf(reply)),
    error: { type: "error", error: { type: "overloaded_error", message: "Overloaded" } },
  }),
};

async function* signedEvents(reply: Reply, body: JsonObject): AsyncGenerator<JsonObject, void, undefined> {
  // A signature covers the thinking text, so the deltas are gathered here until the signature
  // event comes.
  let thinking = "";
  for await (const event of contentEvents(answerOf(reply), body.model)) {
    const { message, delta } = event;
    if (isJsonObject(message)) {
      // The event that holds the message reports a fixed output count of 1; the scripted count
      // reaches endEvents through answerOf.
      yield { ...event, message: { ...message, usage: { ...promptUsage(reply), output_tokens: 1 } } };
    } else if (isJsonObject(delta) && delta.type === "signature_delta") {
      yield { ...event, delta: { ...delta, signature: signatureOf(body, thinking) } };
    } else {
      if (isJsonObject(delta) && typeof delta.thinking === "string") thinking += delta.thinking;
      yield event;
    }
  }
}

function answerOf({ reasoning, text, toolCalls, stop, usage }: Reply): ModelAnswer {
  // Only "length" is renamed; any other stop, undefined included, passes through as it is.
  const stopReason = stop === "length" ? "max_tokens" : stop;
  return { reasoning, text, toolCalls, stopReason, usage: { output_tokens: usage.output } };
}

/** This wire counts what the cache read and wrote apart from the other input. */
function promptUsage({ usage: { input, cached, cacheWrite } }: Reply): JsonObject {
  // With input 100, cached 60 and cacheWrite 0 this gives 40, 60 and 0, which add up to the input
  // again.
  return {
    input_tokens: input - cached - cacheWrite,
    cache_read_input_tokens: cached,
    cache_creation_input_tokens: cacheWrite,
  };
}
