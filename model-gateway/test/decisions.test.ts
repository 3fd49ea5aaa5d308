/*
 * Puts one set of questions to native deciders and to a chat model, and expects the same
 * normalised answers from each. The gateway asks the native provider first and falls back to chat
 * when there is none or it fails, except after a refusal, a stop or an exhausted budget. Both
 * routes often share one model server, whose queued answers are then consumed in the order of the
 * attempts. The last tests call the parsing and prompt helpers directly.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { extractRawAnswerMap, normalizeProbs, noulYesProb } from "../src/decisions/answers.ts";
import { buildFallbackUserContent } from "../src/decisions/completion-fallback.ts";
import { scoreCriteriaOf } from "../src/decisions/questions.ts";
import {
  cloudDecisionProvider,
  type DecisionRequest,
  googleDecisionProvider,
  unavailableDecisionProvider,
} from "../src/index.ts";
import { endpointOf, meta, modelServer, source, world } from "./fixture.ts";

const ref = { provider: "native", model: "decider" };
const photo = { type: "image", mime: "image/png", data: Buffer.from("png") } as const;
/**
 * Holds only a reference, a size and a digest, not the sound itself.
 */
const voice = { type: "audio", mime: "audio/wav", ref: "blob_1", bytes: 9, sha256: "abc" } as const;
const request: DecisionRequest = {
  purpose: "triage",
  meta,
  input: [{ type: "text", text: "private words" }, photo, voice],
  questions: [
    {
      id: "topic",
      kind: "choice",
      prompt: "About?",
      options: ["refund", "other"],
      optionDescriptions: { refund: "money" },
    },
    { id: "spam", kind: "noul", prompt: "Spam?" },
    { id: "mood", kind: "score", prompt: "Mood?", min: 1, max: 3, levels: ["bad", "even", "good"] },
  ],
};
/**
 * Raw answers as a model gives them, not yet normalised. Weights of 3 and 1 become 0.75 and 0.25,
 * a false becomes a probability of 0, and equal weights on 1 and 3 give a mean score of 2.
 */
const rows = { topic: { probs: { refund: 3, other: 1 } }, spam: { noul: false }, mood: { probs: { 1: 1, 3: 1 } } };
/**
 * The sentence before the JSON makes sure that the answers are found inside surrounding prose.
 */
const written = { text: `Sure:\n${JSON.stringify({ answers: rows })}` };
const answers = [
  { id: "topic", choice: "refund", probs: { refund: 0.75, other: 0.25 } },
  { id: "spam", yes: 0 },
  { id: "mood", score: 2 },
];

// The one decision costs 0.1, which is the whole day's cap, so the next is refused on both ways
// in, through the gateway and through its decisions object. Neither reaches the server.
test("the cloud decides from its own wire form, within the budget, and no event holds the input", async (t) => {
  const server = await modelServer(t, { decisions: rows, usage: { input: 1_000_000 } });
  const decisions = cloudDecisionProvider({ ref, ...endpointOf(server) });
  const { gateway, log, payloads } = world([source(server)], { budget: { per_day: 0.1 } }, { decisions });
  assert.partialDeepStrictEqual(await gateway.decide(request), { answers, native: true, usage: { cost_base: 0.1 } });
  // The questions are sent sorted by id, not in the order of the request. The comparison is
  // partial, so the text input isn't listed here.
  assert.partialDeepStrictEqual(server.requests[0]?.body, {
    input: [{ bytes: 3, data_base64: "cG5n" }, voice],
    questions: [{ id: "mood" }, { id: "spam" }, { id: "topic", option_descriptions: { refund: "money" } }],
    criteria: { mood: { 1: "bad", 2: "even", 3: "good" } },
  });
  assert.partialDeepStrictEqual(payloads("model.decision"), [{ route: "cloud", question_count: 3, text_chars: 13 }]);
  // The event carries the length of the text, 13 characters, but the log must not contain the
  // text.
  assert.doesNotMatch(JSON.stringify(log.readSync({ workspace_id: "w1" })), /private words/);
  await assert.rejects(gateway.decide(request), { code: "budget_exhausted" });
  await assert.rejects(async () => gateway.decisions?.decide(request), { code: "budget_exhausted" });
  assert.equal(server.requests.length, 1);
});

// The first queued answer goes to the native provider and can't be parsed, the second to the chat
// model. Both calls are booked, each under its own kind.
test("a native answer that can't be read has cost money all the same", async (t) => {
  const server = await modelServer(t, { text: "no idea" }, written);
  const decisions = googleDecisionProvider({ ref, baseUrl: server.origin, apiKey: () => server.apiKey });
  const { gateway, payloads } = world([source(server)], {}, { decisions });
  await gateway.decide(request);
  assert.partialDeepStrictEqual(payloads("model.usage"), [{ kind: "decision" }, { kind: "completion" }]);
});

// The configured address ends in the OpenAI-compatible path, and the native route has to work from
// it all the same.
test("Google decides at its own API beside the source's address; its refusal stands", async (t) => {
  const server = await modelServer(t, written, { stop: "refusal" });
  const decisions = googleDecisionProvider({
    ref,
    baseUrl: `${server.origin}/v1beta/openai/`,
    apiKey: () => server.apiKey,
  });
  const { gateway } = world([source(server)], {}, { decisions });
  assert.partialDeepStrictEqual(await gateway.decide(request), { answers, route: "own_google" });
  await assert.rejects(gateway.decide(request), { code: "CONTENT_REFUSED" });
  // One call for the answer and one for the refusal. A fallback to chat would have made a third.
  assert.equal(gateway.usage({ workspace_id: "w1" }).calls, 2);
});

// Each case names the provider, the failures it meets and the reason reported for the fallback.
// One gateway is reconfigured between cases, and the readable answer is queued behind the failures
// so that it is left for the chat model.
test("a chat model decides when no native one can", async (t) => {
  const server = await modelServer(t);
  const cloud = cloudDecisionProvider({ ref, ...endpointOf(server) });
  const { gateway } = world([source(server)]);
  const cases = [
    [null, [], "no_native_decision_provider"],
    [unavailableDecisionProvider(), [], "fallback_route"],
    [cloud, [{ status: 503, message: "down" }], "native_unreachable"],
    [cloud, [{ status: 402, message: "no credits" }], "native_quota"],
    [cloud, [{ decisions: {} }], "native_bad_answer"],
  ] as const;
  for (const [decisions, failures, fallback] of cases) {
    gateway.reconfigure({ decisions });
    server.answers.push(...failures, written);
    assert.partialDeepStrictEqual(await gateway.decide(request), { answers, native: false, fallback });
  }
});

// Repeated question ids and an aborted signal each fail with an error of their own. The unreadable
// answer is meant for the last call.
test("a bad request, a stop and an unreadable answer are failures, never a yes", async (t) => {
  const server = await modelServer(t, { text: "I would rather not say." });
  const { gateway } = world([source(server)]);
  const twice = [...request.questions, ...request.questions];
  await assert.rejects(gateway.decide({ ...request, questions: twice }), { code: "invalid_input" });
  await assert.rejects(gateway.decide({ ...request, signal: AbortSignal.abort() }), { name: "AbortError" });
  await assert.rejects(gateway.decide(request), { code: "provider_error" });
});

// Without an image the content stays a single string. With one it becomes a list of parts, and the
// digest line turns into a text part.
test("media that can't be shown become digest lines", () => {
  const line = "[media type=audio mime=audio/wav bytes=9 sha256=abc]";
  assert.equal(buildFallbackUserContent([{ type: "text", text: "hi" }, voice]), `hi\n${line}`);
  assert.deepEqual(buildFallbackUserContent([photo, voice]), [
    { type: "image", mime: "image/png", data: "cG5n" },
    { type: "text", text: line },
  ]);
});

test("probabilities are read from every form", () => {
  // A negative weight counts as 0 and a text as none, so no weight is left and the named choice
  // takes it all.
  assert.deepEqual(normalizeProbs({ a: -1, b: "x" }, ["a", "b"], "b"), { a: 0, b: 1 });
  // With nothing to go by, the options share evenly. "constructor" checks that a property every
  // object inherits isn't taken for a weight.
  assert.deepEqual(normalizeProbs(undefined, ["a", "constructor"]), { a: 0.5, constructor: 0.5 });
  // A plain yes takes its confidence as the probability, text is trimmed and read in any case, and
  // 1.7 is held down to 1. A weight of 0.75 for no leaves 0.25 for yes, and no information at all
  // gives 0.5.
  const cases = [
    [{ noul: true, confidence: 0.8 }, {}, 0.8],
    [{ noul: " No" }, {}, 0],
    [{ yes: false }, {}, 0],
    [{ yes: 1.7 }, {}, 1],
    [{}, { Yes: 3, No: 1 }, 0.75],
    [{}, { 0: 0.75 }, 0.25],
    [{}, {}, 0.5],
  ] as const;
  for (const [answer, probs, yes] of cases) assert.equal(noulYesProb(answer, probs), yes);
  // Entries without an id are dropped, the last of two with the same id wins, and the empty second
  // list doesn't hide the first.
  assert.deepEqual(
    [...extractRawAnswerMap({ decisions: [{ id: "a", n: 1 }, { n: 2 }, { id: "a", n: 3 }], results: [] })],
    [["a", { id: "a", n: 3 }]],
  );
});

test("a score's criteria list its values where they are few", () => {
  const keys = (min: number, max: number, levels?: string[]) =>
    Object.keys(scoreCriteriaOf({ id: "s", kind: "score", prompt: "p", min, max, levels }));
  // A range of 0 to 100 or one with fractions gets only its two ends. Two level names can't be
  // matched to five values, so the names themselves become the keys.
  assert.deepEqual(
    [keys(0, 100), keys(0.5, 2.5), keys(1, 5, ["low", "high"])],
    [
      ["0", "100"],
      ["0.5", "2.5"],
      ["low", "high"],
    ],
  );
  assert.equal(keys(0, 20).length, 21);
});
