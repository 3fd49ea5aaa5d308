import { createMessage, type ModelMessage } from "@quorvane-ai/kiv-llm";
import type { Session, SessionEventDraft, SessionEventOf, StepPosition } from "@quorvane-ai/kiv-session";
import type { Briefing } from "./request.ts";

type SystemKind = "system-prompt" | "runtime-context";

/**
 * The system messages that bring the conversation up to date. A model that follows such changes gets the new text in
 * mid-conversation, and its provider can go on using what it has cached. For the others the old text is rewritten.
 */
export function systemMessages(
  session: Session,
  position: StepPosition,
  { prompt, model }: Pick<Briefing, "prompt" | "model">,
): SessionEventDraft[] {
  const texts = [
    ["system-prompt", prompt.system],
    ["runtime-context", prompt.runtimeContext],
  ] as const;
  return texts.flatMap(([kind, text]) => {
    const told = latestTold(session, kind);
    if (text === textOf(told)) return [];
    const content = text === "" ? [] : [{ type: "text", text } as const];
    const data = { ...position, message: createMessage({ role: "system", content, source: { kind } }) };
    const isUpdate = model?.systemPromptUpdate === "in-history" && text !== "";
    if (told === undefined || isUpdate) return { type: "system/message", data, surfaceOp: "append" };
    const { seq } = told;
    return { type: "system/message", data, surfaceOp: { startSeq: seq, endSeq: seq }, sourceEventSeqs: [seq] };
  });
}

/** The messages for a model that takes system text only at the start: the latest of each kind, then everything else. */
export function systemFirst(messages: readonly ModelMessage[]): ModelMessage[] {
  const latest = new Map<string, ModelMessage>();
  for (const message of messages) if (message.role === "system") latest.set(message.source.kind, message);
  return [...latest.values(), ...messages.filter(({ role }) => role !== "system")];
}

/** The system text of a kind that the model sees last. */
function latestTold(session: Session, kind: SystemKind): SessionEventOf<"system/message"> | undefined {
  const { nodes } = session.surface;
  for (let index = nodes.length - 1; index >= 0; index -= 1) {
    const event = session.eventAt(nodes[index] ?? -1);
    if (event?.type === "system/message" && event.data.message.source.kind === kind) return event;
  }
  return undefined;
}

function textOf(told: SessionEventOf<"system/message"> | undefined): string {
  const block = told?.data.message.content[0];
  return block?.type === "text" ? block.text : "";
}
