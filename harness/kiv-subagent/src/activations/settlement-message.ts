/*
 * Turns the result of a child into the user message that its parent reads. A one-sentence summary,
 * chosen by stop reason and by whether the child can go on, opens the message and also feeds the
 * notice it is sourced from. Closing text, structured result and diagnostic follow in that order,
 * each as a text block of its own.
 */
import { createNotice } from "@quorvane-ai/kiv-agent";
import { createUserMessage, type UserMessage } from "@quorvane-ai/kiv-llm";
import type { SessionId } from "@quorvane-ai/kiv-session";
import type { SubagentResult } from "../provider.ts";

/**
 * "completed" has no entry, because settlementSummary handles it apart from these.
 */
const ENDINGS = new Map([
  ["aborted", "was stopped before it finished."],
  ["max-tokens", "ran out of room before it finished."],
  ["refusal", "declined the task."],
  ["error", "failed before it finished."],
]);

/** An outside back end may name a stop reason that isn't known here. */
export function settlementSummary(childName: string, stopReason: string, continuable: boolean): string {
  const subject = `Background subagent ${childName}`;
  if (stopReason !== "completed") {
    // An unknown reason is quoted: "timeout" gives "ended abnormally (timeout) before it
    // finished."
    return `${subject} ${ENDINGS.get(stopReason) ?? `ended abnormally (${stopReason}) before it finished.`}`;
  }
  return continuable
    ? `${subject} finished and will do no further work unless you send it more.`
    : `${subject} finished. It cannot receive follow-up messages.`;
}

/** Tells a parent what has become of its child. */
export function createSettlementMessage(
  childId: SessionId,
  childName: string,
  { output, stopReason, structured, diagnostic }: SubagentResult,
  continuable = true,
  omitClosingText = false,
): UserMessage {
  const summary = settlementSummary(childName, stopReason, continuable);
  const texts = [
    summary,
    ...(omitClosingText
      ? ["It sent you a message just before finishing, so its closing message is omitted."]
      : closingTexts(output)),
    ...(structured === undefined ? [] : [`Structured result: ${JSON.stringify(structured)}`]),
    ...(diagnostic ? [diagnostic] : []),
  ];
  return createUserMessage({
    content: texts.map((text) => ({ type: "text", text })),
    source: { ...createNotice("subagent-settled", summary).source, stopReason, senderSessionId: childId },
  });
}

function closingTexts(output: SubagentResult["output"]): string[] {
  // Blocks that aren't text and empty ones drop out. If nothing remains, the parent is told so
  // instead of getting a heading with nothing below it.
  const texts = output.flatMap((block) => (block.type === "text" && block.text !== "" ? block.text : []));
  return texts.length === 0 ? ["It left no closing message."] : ["Its closing message:", ...texts];
}
