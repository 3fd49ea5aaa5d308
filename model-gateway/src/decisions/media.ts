import { sha256Hex } from "../sha256.ts";
import type { DecisionRequest, DecisionRoute, MediaPart } from "./decision.ts";

export type MediaDigest = { type: string; mime: string; bytes: number; sha256: string };

export type DecisionTelemetryDigest = {
  purpose: string;
  route: DecisionRoute;
  native: boolean;
  fallback?: string;
  question_count: number;
  text_parts: number;
  text_chars: number;
  media: MediaDigest[];
};

/** Nothing for a part that only refers to its content. */
export function mediaBase64OfPart({ data, dataBase64 }: MediaPart): string | undefined {
  return data ? Buffer.from(data).toString("base64") : dataBase64 || undefined;
}

/** Inline content is hashed as its base64 text, so both ways to give it have one digest. */
export function mediaDigestOfPart(part: MediaPart): MediaDigest {
  const { type, mime } = part;
  const bytes = part.bytes ?? part.data?.byteLength ?? Buffer.byteLength(part.dataBase64 ?? "", "base64");
  const sha256 = part.sha256 || sha256Hex(mediaBase64OfPart(part) ?? part.ref ?? `${type}:${mime}:${bytes}`);
  return { type, mime, bytes, sha256 };
}

/** Stands in a prompt for media that the model can't be shown. */
export function mediaDigestLine(part: MediaPart): string {
  const { type, mime, bytes, sha256 } = mediaDigestOfPart(part);
  return `[media type=${type} mime=${mime} bytes=${bytes} sha256=${sha256}]`;
}

export function buildDecisionTelemetryDigest(
  { purpose, questions, input }: DecisionRequest,
  route: DecisionRoute,
  native: boolean,
  fallback?: string,
): DecisionTelemetryDigest {
  const texts = input.filter((part) => part.type === "text");
  return {
    purpose,
    route,
    native,
    ...(fallback !== undefined && { fallback }),
    question_count: questions.length,
    text_parts: texts.length,
    text_chars: texts.reduce((sum, { text }) => sum + text.length, 0),
    media: input.filter((part) => part.type !== "text").map(mediaDigestOfPart),
  };
}
