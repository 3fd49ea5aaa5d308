import { digestOf } from "../accounts/accounts.ts";

const MEDIA_TOKENS = 258;
const CHARS_PER_TOKEN = 4;

export type InputPart =
  | { type: "text"; text: string }
  /** One of the last three says what it holds. */
  | { type: "image" | "audio" | "video"; mime: string; sha256?: string; data_base64?: string; ref?: string };

/** Tells two requests with the same input by their fingerprint, without keeping the media. */
export function inputSignatureOf(parts: readonly InputPart[]) {
  const texts = parts.flatMap((part) => (part.type === "text" ? [part.text] : []));
  const tokens = parts.map((part) =>
    part.type === "text" ? Math.ceil(part.text.length / CHARS_PER_TOKEN) : MEDIA_TOKENS,
  );
  return {
    combinedText: texts.join("\n"),
    fingerprint: parts.map(fingerprintOf).join("|"),
    tokens: tokens.reduce((sum, each) => sum + each, 0),
  };
}

function fingerprintOf(part: InputPart): string {
  if (part.type === "text") return `text:${digestOf(part.text)}`;
  const { type, mime, sha256, data_base64, ref } = part;
  return `${type}:${mime}:${sha256 ?? digestOf(data_base64 ?? ref ?? `${type}:${mime}`)}`;
}
