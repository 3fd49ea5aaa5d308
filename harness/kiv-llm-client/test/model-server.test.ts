/*
 * Tests the model server itself by talking to it through the official clients of OpenAI, Anthropic
 * and Google. If those read its answers, whole and streamed, its formats are close enough to stand
 * in for the providers. Other tests send requests that must be refused and check that these leave
 * the script untouched, or hold an answer back to watch the order of events. Each test has its own
 * server, which is disposed when the test ends.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import Anthropic from "@anthropic-ai/sdk";
import { type Content, GoogleGenAI } from "@google/genai";
import OpenAI, { AzureOpenAI } from "openai";
import { Hold, type ModelServer, ONE_PIXEL_PNG, startModelServer } from "../src/testing/index.ts";

/**
 * Retries are off so that a request reaches the server once. A repeated one could take a further
 * answer from the script and hide the first failure.
 */
const openai = ({ baseURL, apiKey }: ModelServer) => new OpenAI({ baseURL, apiKey, maxRetries: 0 });
/**
 * This client puts /v1 before its paths itself, so it gets the bare origin.
 */
const anthropic = ({ origin, apiKey }: ModelServer) => new Anthropic({ baseURL: origin, apiKey, maxRetries: 0 });

/**
 * The texts come in pieces to give the streams several deltas, and the characters beyond ASCII
 * would show a broken encoding. The second call has no arguments, which must be read as an empty
 * object. The input of 100 includes the 60 cached tokens.
 */
const ANSWER = {
  reasoning: ["Let me ", "see."],
  text: ["你", "好"],
  toolCalls: [{ name: "look", arguments: { at: "😀" } }, { name: "wait" }],
  usage: { input: 100, cached: 60, output: 7 },
};
const HELLO = { role: "user", content: "Hello" } as const;

test("OpenAI's client reads a chat completion, whole and streamed", async () => {
  await using server = await startModelServer({ otherwise: ANSWER });
  const { completions } = openai(server).chat;
  const request = { model: "m", messages: [HELLO] };
  // A streamed chat completion carries its token counts only if the request asks for them, and the
  // loop below checks the counts of both forms.
  const streamed = completions.stream({ ...request, stream_options: { include_usage: true } }).finalChatCompletion();
  for (const { choices, usage } of [await streamed, await completions.create(request)]) {
    assert.equal(choices[0]?.message.content, "你好");
    assert.equal(choices[0].finish_reason, "tool_calls");
    // A call of another type would put false into the list and so fail the comparison.
    const calls = choices[0].message.tool_calls?.map((call) => call.type === "function" && call.function.arguments);
    assert.deepEqual(calls, ['{"at":"😀"}', "{}"]);
    assert.deepEqual([usage?.prompt_tokens, usage?.prompt_tokens_details?.cached_tokens], [100, 60]);
  }
});

test("OpenAI's client lists models, embeds, transcribes and paints", async () => {
  await using server = await startModelServer({ models: ["a", "b"] });
  const client = openai(server);
  assert.deepEqual(
    (await client.models.list()).data.map(({ id }) => id),
    ["a", "b"],
  );
  // The embedding takes the first answer and the transcription the second, so the calls must keep
  // this order. The image requests after them find the script empty and are answered all the same.
  server.answers.push({ vectors: [[0.5, -1]] }, { text: "spoken", transcription: { duration: 2.5 } });
  assert.deepEqual((await client.embeddings.create({ model: "e", input: ["x"] })).data[0]?.embedding, [0.5, -1]);
  const file = new File(["sound"], "audio.wav");
  const heard = await client.audio.transcriptions.create({ model: "w", file, response_format: "verbose_json" });
  // The scripted 2.5 has replaced the default duration of 1.
  assert.deepEqual([heard.text, heard.duration], ["spoken", 2.5]);
  assert.equal((await client.images.generate({ model: "gpt-image-2", prompt: "a cat", n: 2 })).data?.length, 2);
  // The constant is base64 text, so it is decoded for the upload; the edited image comes back as
  // that same text.
  const image = new File([Buffer.from(ONE_PIXEL_PNG, "base64")], "a.png", { type: "image/png" });
  const edited = await client.images.edit({ model: "gpt-image-2", prompt: "a hat", image: [image, image] });
  assert.equal(edited.data?.[0]?.b64_json, ONE_PIXEL_PNG);
});

test("OpenAI's client reads a response, whole and streamed", async () => {
  await using server = await startModelServer({ otherwise: ANSWER });
  const { responses } = openai(server);
  const request = { model: "m", input: "Hello" };
  for (const { output, output_text } of [
    await responses.stream(request).finalResponse(),
    await responses.create(request),
  ]) {
    // The order is fixed by the server, not by the script's members: reasoning first, then the
    // text, then the calls.
    assert.deepEqual(
      output.map(({ type }) => type),
      ["reasoning", "message", "function_call", "function_call"],
    );
    assert.equal(output_text, "你好");
  }
});

test("Anthropic's client reads a message, and its thinking is good only where it was signed", async () => {
  // The calls are left out because the content goes back below, where a call without a result
  // would be refused for its own reason.
  await using server = await startModelServer({ otherwise: { ...ANSWER, toolCalls: [] }, models: ["a"] });
  const { messages, models } = anthropic(server);
  assert.equal((await models.list()).data[0]?.id, "a");
  const request = { model: "m", max_tokens: 100, messages: [HELLO] };
  for (const { content, usage } of [await messages.stream(request).finalMessage(), await messages.create(request)]) {
    // This format counts cached input apart, so the scripted 100 becomes 40 and 60.
    assert.deepEqual([usage.input_tokens, usage.cache_read_input_tokens, usage.output_tokens], [40, 60, 7]);
    const next = { ...request, messages: [HELLO, { role: "assistant" as const, content }, HELLO] };
    // The unchanged conversation has to pass first. It shows that the two refusals below come from
    // the one thing that each of them changes.
    await messages.create(next);
    // A system prompt changes what stood before the thinking when it was signed.
    await assert.rejects(messages.create({ ...next, system: "Be brief." }), /bound to another prefix/);
    await assert.rejects(messages.create({ ...next, model: "other" }), /Invalid `signature`/);
  }
});

test("Azure's client reads a response, and its key counts only in Azure's header", async () => {
  await using server = await startModelServer({ otherwise: ANSWER });
  const options = { baseURL: server.baseUrlOf("azure-openai-responses"), apiKey: server.apiKey };
  const request = { model: "m", input: "Hello" };
  const { responses } = new AzureOpenAI({ ...options, apiVersion: "v1" });
  assert.equal((await responses.stream(request).finalResponse()).output_text, "你好");
  // With the same address and key, the plain client sends the key in the Authorization header,
  // which Azure's wire doesn't read.
  await assert.rejects(new OpenAI(options).responses.create(request), { status: 401 });
});

test("Google's client reads an answer, and its calls go back only signed and answered", async () => {
  await using server = await startModelServer({ otherwise: ANSWER, models: ["a"] });
  const { models } = new GoogleGenAI({
    apiKey: server.apiKey,
    vertexai: false,
    httpOptions: { baseUrl: server.origin },
  });
  assert.equal((await models.list()).page[0]?.name, "models/a");
  const question = { role: "user", parts: [{ text: "Hello" }] };
  const config = {
    systemInstruction: "Be brief.",
    thinkingConfig: { includeThoughts: true },
    tools: [{ functionDeclarations: [{ name: "look", parametersJsonSchema: { type: "object" } }] }],
  };
  const request = { model: "m", contents: [question], config };
  const chunks = await Array.fromAsync(await models.generateContentStream(request));
  // Chunks without calls have no functionCalls, hence the default. The call without arguments
  // arrives as an empty object.
  assert.deepEqual(
    chunks.flatMap(({ functionCalls = [] }) => functionCalls.map(({ args }) => args)),
    [{ at: "😀" }, {}],
  );
  // Reasoning is sent ahead of the text, so the first part must be marked as a thought.
  assert.equal(chunks[0]?.candidates?.[0]?.content?.parts?.[0]?.thought, true);
  assert.equal(chunks.at(-1)?.usageMetadata?.cachedContentTokenCount, 60);

  const { candidates, functionCalls = [] } = await models.generateContent(request);
  // The whole content goes back, not just the calls, because the signatures stand beside the calls
  // in its parts.
  const answer = candidates?.[0]?.content ?? {};
  const parts = functionCalls.map(({ id, name }) => ({ functionResponse: { id, name, response: { output: "ok" } } }));
  const goOn = (model: string, ...turns: Content[]) =>
    models.generateContent({ model, contents: [question, ...turns] });
  await goOn("m", answer, { role: "user", parts });
  await assert.rejects(goOn("other", answer, { role: "user", parts }), /Corrupted thought signature/);
  // One of the two results is dropped, so a call stays unanswered.
  await assert.rejects(goOn("m", answer, { role: "user", parts: parts.slice(1) }), /must match the calls/);
  // These parts are rebuilt from the bare calls and so lose their signatures.
  const unsigned = { role: "model", parts: functionCalls.map((functionCall) => ({ functionCall })) };
  await assert.rejects(goOn("m", unsigned, { role: "user", parts }), /missing a thought_signature/);
});

test("it refuses what the real ones refuse, and such a request takes no answer from the script", async () => {
  // This answer is there to be left over: the last line of the test checks that no refused request
  // took it.
  await using server = await startModelServer({ answers: [{ text: "unused" }] });
  const chatCall = (id: string) => ({ id, type: "function", function: { name: "t", arguments: "{}" } });
  const assistant = (...content: object[]) => ({ role: "assistant", content });
  const result = { role: "user", content: [{ type: "tool_result", tool_use_id: "a|b", content: "x" }] };
  // Each row breaks one rule and names a piece of the expected message. The call id of 41
  // characters is too long for a chat completion. The emoji takes two UTF-16 units, so slice(0, 1)
  // leaves half a pair. The reasoning item has no sealed content but is followed by an assistant
  // item, so the order rule can't be what refuses it.
  const cases: [path: string, body: object, RegExp][] = [
    ["chat/completions", { messages: [HELLO], colour: "red" }, /unknown member 'colour'/],
    ["chat/completions", { messages: [HELLO, { role: "tool", tool_call_id: "a", content: "" }] }, /must answer/],
    ["chat/completions", { messages: [HELLO, { role: "assistant", tool_calls: [chatCall("a")] }] }, /did not have/],
    ["chat/completions", { messages: [{ role: "assistant", tool_calls: [chatCall("a".repeat(41))] }] }, /too long/],
    ["chat/completions", { model: "gpt-5", messages: [HELLO], max_tokens: 5 }, /max_completion_tokens/],
    ["messages", { max_tokens: 9, messages: [result] }, /without a tool_use/],
    ["messages", { max_tokens: 9, messages: [HELLO, assistant({ type: "thinking", thinking: "x" })] }, /signature/],
    [
      "messages",
      { max_tokens: 9, messages: [HELLO, assistant({ type: "tool_use", id: "a|b", name: "t", input: {} }), result] },
      /should match/,
    ],
    ["messages", { max_tokens: 9, messages: [HELLO, { role: "system", content: "x" }, HELLO] }, /precede the answer/],
    ["responses", { input: "😀".slice(0, 1) }, /surrogate/],
    ["responses", { input: [{ type: "function_call_output", call_id: "a", output: "" }] }, /No tool call found/],
    ["responses", { input: [{ type: "reasoning", id: "rs_1", summary: [] }, assistant()] }, /decrypted/],
    ["decisions", { input: [], questions: [{ id: "q", kind: "choice", prompt: "?", options: [] }] }, /options/],
  ];
  // OpenAI's client posts to all the paths, so these headers give the messages wire the key and
  // version it looks for.
  const headers = { "x-api-key": server.apiKey, "anthropic-version": "2023-06-01" };
  for (const [path, body, message] of cases) {
    // The plain post method sends bodies that the typed methods wouldn't allow. A row's own model,
    // such as "gpt-5", replaces "m".
    const sent = openai(server).post(`/${path}`, { headers, body: { model: "m", ...body } });
    await assert.rejects(sent, { status: 400, message });
  }
  // A wrong key is refused as well, and must not use up the answer either.
  const stranger = new OpenAI({ baseURL: server.baseURL, apiKey: "wrong" });
  await assert.rejects(stranger.chat.completions.create({ model: "m", messages: [HELLO] }), OpenAI.AuthenticationError);
  assert.equal(server.answers.length, 1);
});

test("a held answer goes on at its release, and the server sees a client that left", async () => {
  const [first, second] = [new Hold(), new Hold()];
  await using server = await startModelServer({
    answers: [{ text: first.between("a", "b") }, second.before({ text: "late" })],
  });
  const { completions } = openai(server).chat;
  // The rest of the text waits until the client has seen "a". If the server kept the first piece
  // back until the end, the release would never come and the test would hang. The handler also
  // runs for "b", when the hold is already released.
  const stream = completions.stream({ model: "m", messages: [HELLO] }).on("content", () => first.release());
  assert.equal(await stream.finalContent(), "ab");
  assert.equal(await server.requests[0]?.answered, true);

  const leaving = new AbortController();
  // The request isn't awaited here, since its answer is held and would never come.
  const left = completions.create({ model: "m", messages: [HELLO] }, { signal: leaving.signal });
  // Leaving sooner could cancel the request before the server had begun to answer it.
  await second.reached;
  leaving.abort();
  await assert.rejects(left);
  // The second hold is never released, so the server must settle this by noticing that the client
  // is gone.
  assert.equal(await server.requests[1]?.answered, false);
});
