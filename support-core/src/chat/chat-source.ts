import { cutText } from "@plenvaro/contracts/cut-text";

/** One numbered source that an answer may cite. */
export interface ChatSource {
  /** "K1" for a fact, "O1" for an order. */
  ref: string;
  text: string;
  /** Its page has changed, and nobody has looked at the fact since. */
  stale?: boolean;
}

const SHOWN_CHARS = 600;

/** The sources as a model reads them, a line each. */
export function formatChatSources(sources: readonly ChatSource[]): string {
  const lines = sources.map(({ ref, text }) => `[${ref}] ${cutText(text.replace(/\s+/g, " "), SHOWN_CHARS)}`);
  const stale = sources.filter((source) => source.stale).map(({ ref }) => ref);
  if (stale.length > 0) lines.push(`注：${stale.join("、")} 是 stale 条目（源页已变更、尚未复核）。`);
  return lines.join("\n");
}
