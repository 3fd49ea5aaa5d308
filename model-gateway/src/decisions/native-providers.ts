/*
 * Builds the two decision providers that ask a model directly, one through Gemini's
 * `generateContent` and one through the cloud's `/decisions` path. Each hands `nativeProvider` a
 * function that sends the request and reads answers and usage from the reply, and the wrapper adds
 * the model, route and native flag. The Gemini route puts the questions into the system text and
 * parses the JSON that the model writes, while the cloud route sends them as fields of the body.
 * Errors aren't caught here, so they reach the caller of `decide`.
 */
import type { JsonObject } from "@plenvaro/contracts";
import type { CallMeta, ModelRef, TokenUsage } from "../call.ts";
import { objectOf, tokensOf } from "../wire/answer-fields.ts";
import { type EndpointOptions, fetchJson, type HeaderMap } from "../wire/endpoint.ts";
import { type GeminiEndpoint, generateContent } from "../wire/gemini.ts";
import { readAnswers } from "./answers.ts";
import { toCloudWireInput, toCloudWireQuestions } from "./cloud-wire.ts";
import type { DecisionAnswer, DecisionPart, DecisionProvider, DecisionRequest, DecisionRoute } from "./decision.ts";
import { mediaBase64OfPart, mediaDigestLine } from "./media.ts";
import { answersInText, decisionPrompt } from "./prompt.ts";
import { scoreCriteriaOf } from "./questions.ts";

/** A decision takes a second or two, and a chat model stands ready behind it. */
const DECISION_SILENCE_MS = 30_000;

/** Decisions on the user's own Google key. */
export function googleDecisionProvider({ ref, ...options }: GeminiEndpoint & { ref: ModelRef }): DecisionProvider {
  // The default stands before the spread, so a `silenceMs` in the options replaces it.
  const endpoint = { silenceMs: DECISION_SILENCE_MS, ...options };
  return nativeProvider(ref, "own_google", async (request) => {
    const body = {
      systemInstruction: { parts: [{ text: decisionPrompt(request) }] },
      contents: [{ role: "user", parts: request.input.map(geminiPart) }],
      generationConfig: { temperature: 0, responseMimeType: "application/json" },
    };
    const { text, usage } = await generateContent(endpoint, ref.model, body, request.signal);
    return { answers: answersInText(request.questions, text), usage };
  });
}

export interface CloudDecisionOptions extends Omit<EndpointOptions, "cloudErrors" | "refusalOf"> {
  ref: ModelRef;
  requestHeaders?: (meta: CallMeta) => HeaderMap | undefined;
}

/** Decisions on the credits of the product's cloud. */
export function cloudDecisionProvider({ ref, requestHeaders, ...options }: CloudDecisionOptions): DecisionProvider {
  // `cloudErrors` stands after the spread, so no option can turn it off.
  const endpoint = { silenceMs: DECISION_SILENCE_MS, ...options, cloudErrors: true };
  return nativeProvider(ref, "cloud", async ({ purpose, system, input, questions, meta, signal }) => {
    // Only score questions get criteria, keyed by question id: a score "q" from 1 to 3 sends {"q":
    // {"1": "1", "2": "2", "3": "3"}}.
    const scores = questions.filter((question) => question.kind === "score");
    const body = {
      model: ref.model,
      purpose,
      system,
      input: toCloudWireInput(input),
      questions: toCloudWireQuestions(questions),
      criteria: Object.fromEntries(scores.map((question) => [question.id, scoreCriteriaOf(question)])),
    };
    const answer = await fetchJson(endpoint, { path: "/decisions", body, headers: requestHeaders?.(meta), signal });
    const { input_tokens, output_tokens, cached_tokens } = objectOf(answer.usage);
    const usage = {
      input_tokens: tokensOf(input_tokens),
      output_tokens: tokensOf(output_tokens),
      cached_tokens: tokensOf(cached_tokens),
    };
    // Usage stays undefined when the cloud reports none, so that a missing report isn't passed on
    // as a count.
    return { answers: readAnswers(questions, answer), usage: answer.usage ? usage : undefined };
  });
}

function nativeProvider(
  ref: ModelRef,
  route: DecisionRoute,
  ask: (request: DecisionRequest) => Promise<{ answers: DecisionAnswer[]; usage?: TokenUsage }>,
): DecisionProvider {
  return {
    ref,
    available: true,
    native: true,
    route,
    modelId: ref.model,
    decide: async (request) => ({ ...(await ask(request)), model: ref, route, native: true }),
  };
}

function geminiPart(part: DecisionPart): JsonObject {
  if (part.type === "text") return { text: part.text };
  const data = mediaBase64OfPart(part);
  // A part that yields no base64, such as one with only a `ref`, goes as its digest line, so each
  // input part still has its place in the message.
  return data ? { inlineData: { mimeType: part.mime, data } } : { text: mediaDigestLine(part) };
}
