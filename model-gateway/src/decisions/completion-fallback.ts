import type { Completion, CompletionRequest, ModelRef } from "../call.ts";
import { chatContentText, type ContentPart } from "../wire/chat-message.ts";
import type { DecisionPart, DecisionRequest, DecisionResult } from "./decision.ts";
import { mediaBase64OfPart, mediaDigestLine } from "./media.ts";
import { answersInText, decisionPrompt } from "./prompt.ts";

export type Complete = (request: CompletionRequest) => Promise<Completion>;

/** Has an ordinary chat model decide. Its probabilities are its own guess, which `native: false` tells the caller. */
export async function completionDecisionFallback(
  complete: Complete,
  request: DecisionRequest,
  { fallbackReason, model }: { fallbackReason: string; model?: ModelRef },
): Promise<DecisionResult> {
  const { input, questions, meta, signal } = request;
  const completion = await complete({
    messages: [
      { role: "system", content: decisionPrompt(request) },
      { role: "user", content: buildFallbackUserContent(input) },
    ],
    thinking: "off",
    temperature: 0,
    meta,
    model,
    signal,
  });
  if (completion.stopped) signal?.throwIfAborted();
  return {
    answers: answersInText(questions, completion.text),
    model: completion.model,
    route: "fallback",
    native: false,
    fallback: fallbackReason,
    usage: completion.usage,
  };
}

/** Plain text unless an image can be shown, since not every chat model takes a list of parts. */
export function buildFallbackUserContent(input: readonly DecisionPart[]): string | ContentPart[] {
  const parts = input.map((part): ContentPart => {
    if (part.type === "text") return { type: "text", text: part.text };
    const data = part.type === "image" && mediaBase64OfPart(part);
    return data ? { type: "image", mime: part.mime, data } : { type: "text", text: mediaDigestLine(part) };
  });
  return parts.some(({ type }) => type === "image") ? parts : chatContentText(parts);
}
