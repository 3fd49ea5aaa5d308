import { createUserMessage, type UserMessage } from "@quorvane-ai/kiv-llm";

const MAX_SUMMARY_LENGTH = 200;

/** Context that a package gives the model. The summary is what clients show of it. */
export function createNotice(kind: string, text: string, summary: string = text): UserMessage {
  return createUserMessage({
    content: [{ type: "text", text }],
    source: { kind, form: "notice", summary: bounded(summary) },
  });
}

function bounded(text: string): string {
  if (text.length <= MAX_SUMMARY_LENGTH) return text;
  // A cut inside an emoji would leave half of it behind.
  return `${text
    .slice(0, MAX_SUMMARY_LENGTH - 1)
    .toWellFormed()
    .replace(/\uFFFD$/, "")}…`;
}
