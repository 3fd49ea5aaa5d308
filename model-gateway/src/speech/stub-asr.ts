/*
 * Provides a recogniser that needs no speech model. `transcribe` takes readable bytes as the
 * transcript or picks lines by hash, cuts the text into equal segments and derives the usage from
 * their total length.
 */
import { isUtf8 } from "node:buffer";
import type { ModelRef } from "../call.ts";
import { GatewayError } from "../errors.ts";
import type { ModelProvider } from "../provider.ts";
import { sha256Hex } from "../sha256.ts";
import { type AudioInput, segmentText, transcriptionOf } from "./transcription.ts";

/**
 * The label before each colon is what `segmentText` splits off as the speaker.
 */
const VOCABULARY = [
  "主持人：我们先过一下这周的进展。",
  "运营：新品页面周四可以上线。",
  "客服：退换货的问题比上周少了。",
  "市场：下一轮投放的预算还要确认。",
  "销售：两家客户在等我们的报价。",
  "主持人：这件事下周一再对一次。",
];

/** A recogniser for the demo and for tests. Text given as audio is its own transcript; the rest gets made-up lines. */
export function stubAsrProvider({
  ref = { provider: "stub", model: "stub-asr-v1", region: "cn" },
  segmentMs = 4000,
  seed = 0,
}: { ref?: ModelRef; segmentMs?: number; seed?: number | string } = {}): ModelProvider {
  return {
    ref,
    complete: () =>
      Promise.reject(new GatewayError("not_implemented", "stub-asr provider does not implement complete")),
    async transcribe(audio) {
      const text = readableText(audio.bytes) ?? madeUpText(seed, audio);
      const segments = segmentText(text, segmentMs);
      // The length follows from the lines, not from the audio: three lines of 4000 ms make 12
      // seconds, hence 12 input tokens.
      return transcriptionOf({ text, segments, language: audio.language }, (segments.length * segmentMs) / 1000);
    },
  };
}

function readableText(bytes: Uint8Array): string | undefined {
  const text = isUtf8(bytes) ? new TextDecoder().decode(bytes) : "";
  // The pattern finds control characters other than tab, carriage return and newline. One of them,
  // or nothing but whitespace, makes the bytes unreadable as text.
  return text.trim() && !/[^\P{Cc}\t\r\n]/u.test(text) ? text : undefined;
}

function madeUpText(seed: number | string, { mime, language = "", bytes }: AudioInput): string {
  // The same seed, type, language and bytes give the same lines on every run.
  const hash = Buffer.from(sha256Hex(`${seed}:${mime}:${language}:${sha256Hex(bytes)}`), "hex");
  // Three bytes pick three lines, which may repeat: byte 200 leaves 2 when divided by 6, the third
  // line.
  return Array.from(hash.subarray(0, 3), (byte) => VOCABULARY[byte % VOCABULARY.length]).join("\n");
}
