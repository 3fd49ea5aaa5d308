import type { CallUsage, ModelRef, TokenUsage } from "../call.ts";
import { sha256Hex } from "../sha256.ts";

export interface AudioInput {
  bytes: Uint8Array;
  mime: string;
  language?: string;
}

export interface TranscriptSegment {
  start_ms: number;
  end_ms: number;
  speaker?: string;
  text: string;
}

export interface Transcript {
  text: string;
  segments: TranscriptSegment[];
  /** In the order in which they first speak. */
  speakers?: string[];
  language?: string;
}

/** Seconds of audio count as input tokens, so a model's input price is its price for a million seconds. */
export interface Transcription extends Transcript {
  usage: TokenUsage;
}

export interface AudioDigest {
  mime: string;
  bytes: number;
  sha256: string;
}

export interface GatewayTranscription extends Transcript {
  usage: CallUsage;
  model: ModelRef;
  audio: AudioDigest;
}

export function audioDigestOf({ mime, bytes }: AudioInput): AudioDigest {
  return { mime, bytes: bytes.byteLength, sha256: sha256Hex(bytes) };
}

export function transcriptionOf(
  { text, segments, language }: Omit<Transcript, "speakers">,
  seconds: number,
): Transcription {
  const speakers = [...new Set(segments.flatMap(({ speaker }) => speaker ?? []))];
  return {
    text,
    segments,
    ...(speakers.length > 0 && { speakers }),
    ...(language !== undefined && { language }),
    usage: {
      input_tokens: Math.max(1, Math.ceil(seconds)),
      output_tokens: Math.ceil(text.length / 4),
      cached_tokens: 0,
    },
  };
}

/** A label, a colon and words. The colon of a clock time or an address ends no label. */
const SPEAKER_LINE = /^([^:：]{1,32})(?:：|:(?!\/\/|\d\d))(.+)$/;

/** Gives a text without times one segment of equal length for each line. */
export function segmentText(text: string, segmentMs: number): TranscriptSegment[] {
  const lines = text.split("\n").flatMap((line) => line.trim() || []);
  return lines.map((line, index) => {
    const times = { start_ms: index * segmentMs, end_ms: (index + 1) * segmentMs };
    const [, speaker, spoken] = SPEAKER_LINE.exec(line) ?? [];
    return speaker && spoken ? { ...times, speaker: speaker.trim(), text: spoken.trim() } : { ...times, text: line };
  });
}
