/*
 * Serves Gemini's content calls from a scripted reply, and the end of the path decides between one
 * answer and a stream. Either way `wholeParts` builds the pictures and function calls, and
 * `closing` adds the finish reason and the usage. Signatures come from `thoughtSignatureOf`, the
 * same function that the request check uses, so a client that sends them back to the same model
 * passes.
 */
import { check, piecesOf, wholeOf } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import { toolInput } from "../../history.ts";
import { objectOf } from "../../json-members.ts";
import { argumentsText, type Reply } from "../script.ts";
import type { ModelCall, Wire } from "../wire.ts";
import { checkGeminiRequest, thoughtSignatureOf } from "./gemini-check.ts";

const STATUS_NAMES = new Map([
  [400, "INVALID_ARGUMENT"],
  [429, "RESOURCE_EXHAUSTED"],
  [503, "UNAVAILABLE"],
]);

/**
 * A type from the script wins. Otherwise the status picks the name: 429 gives
 * "RESOURCE_EXHAUSTED", and one that isn't listed, such as 500, gives "UNKNOWN".
 */
const errorBody: Wire["errorBody"] = ({ status, type = STATUS_NAMES.get(status) ?? "UNKNOWN", message }) => ({
  error: { code: status, message, status: type },
});

const wantsStream = ({ path }: ModelCall): boolean => path.endsWith(":streamGenerateContent");

/** Google's call for one answer, which may hold thoughts, text, pictures and function calls. */
export const geminiContent: Wire = {
  name: "gemini",
  key: ({ headers }) => headers["x-goog-api-key"]?.toString(),
  errorBody,
  path: /^(?:\/v1beta)?\/models\/[^/]+:(?:generateContent|streamGenerateContent)$/,
  wantsStream,

  check(call) {
    check(!wantsStream(call) || call.query.get("alt") === "sse", "only streams with alt=sse are served here");
    checkGeminiRequest(call);
  },

  async whole(reply, call) {
    const { reasoning, text } = reply;
    const parts: JsonObject[] = [];
    // Reasoning is left out unless the request asked for thoughts. The order of parts is the one
    // the stream keeps: thoughts, text, pictures, calls.
    if (reasoning !== undefined && showsThoughts(call)) parts.push({ text: await wholeOf(reasoning), thought: true });
    if (text !== undefined) parts.push({ text: await wholeOf(text) });
    return closing(reply, [...parts, ...wholeParts(reply, call)]);
  },

  stream(reply, call) {
    // An answer without calls is signed at its end.
    const last = { text: "", ...(reply.toolCalls.length === 0 && { thoughtSignature: thoughtSignatureOf(call) }) };
    return {
      content: chunks(reply, call),
      // This wire has no separate end mark. The last chunk is known by its `finishReason` and
      // brings the usage, and its empty text adds nothing to the answer.
      ending: () => [closing(reply, [last])],
      error: errorBody({ status: 503, message: "The model is overloaded." }),
    };
  },
};

async function* chunks(reply: Reply, call: ModelCall): AsyncGenerator<JsonObject, void, undefined> {
  const { reasoning = [], text = [] } = reply;
  const chunk = (part: JsonObject): JsonObject => ({ candidates: [candidate([part])] });
  for await (const piece of piecesOf(showsThoughts(call) ? reasoning : [])) yield chunk({ text: piece, thought: true });
  for await (const piece of piecesOf(text)) yield chunk({ text: piece });
  // Pictures and calls aren't cut into pieces: each goes out as one chunk, with the arguments of a
  // call as a value and not as text.
  yield* wholeParts(reply, call).map(chunk);
}

/** Of parallel calls only the first is signed. */
function wholeParts({ images = [], toolCalls }: Reply, call: ModelCall): JsonObject[] {
  return [
    ...images.map((data) => ({ inlineData: { mimeType: "image/png", data } })),
    ...toolCalls.map((use, position) => ({
      functionCall: { id: use.id, name: use.name, args: toolInput(argumentsText(use)) },
      ...(position === 0 && { thoughtSignature: thoughtSignatureOf(call) }),
    })),
  ];
}

function showsThoughts({ body }: ModelCall): boolean {
  return objectOf(objectOf(body.generationConfig).thinkingConfig).includeThoughts === true;
}

function candidate(parts: JsonObject[]): JsonObject {
  return { index: 0, content: { role: "model", parts } };
}

function closing({ reasoning, stop, usage: { input, output, cached } }: Reply, parts: JsonObject[]): JsonObject {
  // Function calls have no finish reason of their own here, so a reply with calls and no scripted
  // stop ends with "STOP".
  const finishReason = stop === undefined ? "STOP" : { length: "MAX_TOKENS", refusal: "SAFETY" }[stop];
  // With reasoning, half of the output, rounded down, counts as thoughts: 15 tokens split into 7
  // for thoughts and 8 for the answer. This holds even if the request didn't ask to see them.
  const thoughts = reasoning === undefined ? 0 : Math.floor(output / 2);
  return {
    candidates: [{ ...candidate(parts), finishReason }],
    usageMetadata: {
      promptTokenCount: input,
      cachedContentTokenCount: cached,
      candidatesTokenCount: output - thoughts,
      thoughtsTokenCount: thoughts,
    },
  };
}
