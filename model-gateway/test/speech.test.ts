/*
 * Covers speech to text by three routes: through the gateway to a source that can transcribe,
 * through a stub that needs no model, and as a record made from a local recogniser's result. All
 * of them yield timed segments with usage counted in seconds of audio, which is what the prices
 * apply to.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { gatewaySpeechProvider, localTranscription, stubAsrProvider } from "../src/index.ts";
import { meta, modelServer, source, world } from "./fixture.ts";

const noise = { bytes: Uint8Array.of(0, 255, 1), mime: "audio/x-wav; rate=16000" };

test("the first source that can transcribe does, and its seconds are priced", async (t) => {
  const segments: Record<string, string | number>[] = [
    { start: 0.25, end: 1, speaker: "A", text: "hi" },
    { text: "there" },
  ];
  const server = await modelServer(t, { text: "hi there", transcription: { duration: 2.4, segments } });
  const b = { provider: "b", model: "m" };
  const { gateway } = world([source(server), source(server, "b", { transcriptionModel: "t" })], {
    prices: { "b/m": { in: 1_000_000, out: 0, cached: 0 } },
    source_fallback: { own: [b], enabled: false },
  });
  const speech = gatewaySpeechProvider(gateway);
  // The 2.4 seconds round up to 3 input tokens, and at 1,000,000 per million tokens each costs 1.
  // The segment without times starts where the one before it ended.
  assert.partialDeepStrictEqual(await speech.transcribe({ ...noise, language: "en" }, { meta }), {
    segments: [
      { start_ms: 250, end_ms: 1000, speaker: "A" },
      { start_ms: 1000, end_ms: 2000 },
    ],
    speakers: ["A"],
    model: b,
    audio: { bytes: 3 },
    usage: { input_tokens: 3, output_tokens: 2, cost_base: 3 },
  });
  assert.equal((server.requests[0]?.form.get("file") as File | undefined)?.name, "audio.wav");
  // Source "a" has no transcription model. Naming it is an error and doesn't lead to "b".
  await assert.rejects(speech.transcribe(noise, { meta, model: { provider: "a", model: "m" } }), {
    code: "invalid_input",
  });
});

test("the stub reads text as it is, and hears the same in the same noise", async () => {
  const stub = stubAsrProvider();
  const heard = await stub.transcribe?.({
    bytes: Buffer.from("Mia：你好\r\n\nat 10:30 sharp\nBob:"),
    mime: "text/plain",
  });
  // Each non-blank row gets four seconds. A colon marks a speaker only when text follows it and
  // the part before it looks like a name, so "at 10:30 sharp" and "Bob:" stay whole.
  assert.deepEqual(heard?.segments, [
    { start_ms: 0, end_ms: 4000, speaker: "Mia", text: "你好" },
    { start_ms: 4000, end_ms: 8000, text: "at 10:30 sharp" },
    { start_ms: 8000, end_ms: 12_000, text: "Bob:" },
  ]);
  assert.equal(heard?.usage.input_tokens, 12);
  const madeUp = await stub.transcribe?.(noise);
  assert.equal(madeUp?.segments.length, 3);
  // A fresh stub gives the same answer, so it depends on the input and not on earlier calls.
  assert.deepEqual(await stubAsrProvider().transcribe?.(noise), madeUp);
});

test("a local recogniser is free, and its own model unless it names one", () => {
  const record = localTranscription("local", noise, { text: "hi", segments: [] });
  assert.partialDeepStrictEqual(record, { model: { provider: "local", model: "local" }, usage: { cost_base: 0 } });
});
