import { assertPositiveInteger } from "@quorvane-ai/kiv-util-timeout";

/** Colours, cursor moves and window titles. The runtime's own stripping takes quadratic time on unclosed sequences. */
// oxlint-disable-next-line no-control-regex
const ESCAPE_SEQUENCES = /(?:\x1b\[|\x9b)[0-?]*[ -/]*[@-~]|\x1b\][^\x07\x1b\x9c]*(?:\x07|\x1b\\|\x9c)|\x1b[()][0-~]/g;
/** Titles are printed in terminals and lists, where these could move the cursor or turn their neighbours around. */
const CONTROLS = /(?!\s)[\p{Cc}\p{Bidi_Control}]/gu;
const VISIBLE = /[^\s\p{Default_Ignorable_Code_Point}]/u;

/** One line without control characters, of at most `maxBytes` if that is given. Empty when nothing of it can be seen. */
export function normalizeSessionTitle(text: string, maxBytes?: number): string {
  const line = text.replace(ESCAPE_SEQUENCES, "").toWellFormed().replace(CONTROLS, "").replace(/\s+/g, " ").trim();
  const title = maxBytes === undefined ? line : truncateTitleUtf8(line, maxBytes).trimEnd();
  return VISIBLE.test(title) ? title : "";
}

/** The longest start of whole characters that takes at most `maxBytes` in UTF-8. */
export function truncateTitleUtf8(input: string, maxBytes: number): string {
  assertPositiveInteger("maxBytes", maxBytes);
  if (Buffer.byteLength(input) <= maxBytes) return input;
  // The encoder stops before a character that doesn't fit as a whole.
  const { read } = new TextEncoder().encodeInto(input, new Uint8Array(maxBytes));
  return input.slice(0, read);
}

export function fallbackTitle(prompt: string, maxWords: number, maxBytes: number): string {
  return normalizeSessionTitle(prompt, maxBytes).split(" ").slice(0, maxWords).join(" ");
}
