import { createMessage, type ModelMessage } from "@quorvane-ai/kiv-llm";
import type { Session, SessionEventDraft, SessionEventOf, StepPosition } from "@quorvane-ai/kiv-session";
import type { Briefing } from "./request.ts";

type SystemKind = "system-prompt" | "runtime-context";
type SystemEvent = SessionEventOf<"system/message">;

/**
 * The system messages that bring the conversation up to date. A model that follows such changes gets the new text in
 * mid-conversation, and its provider can go on using what it has cached. For the others the old text is rewritten.
 *
 * The first place belongs to the system prompt. An empty message holds it while there is no prompt, or no briefing.
 */
export function systemMessages(
  session: Session,
  position: StepPosition,
  briefing: Pick<Briefing, "prompt" | "model"> | undefined,
): SessionEventDraft[] {
  const [head] = session.surface.nodes;
  const placeholder = head === undefined && !briefing?.prompt.system ? [draftOf(position, "system-prompt", "")] : [];
  if (briefing === undefined) return placeholder;

  const { prompt, model } = briefing;
  const all = systemEventsOf(session);
  const update = (kind: SystemKind, text: string): SessionEventDraft[] => {
    const events = all.filter(({ data }) => data.message.source.kind === kind);
    const latest = events.at(-1);
    if (text === textOf(latest)) return [];
    // With the latest text alone gone, the one before it would count again.
    if (text === "") return events.filter((old) => textOf(old) !== "").map((old) => draftOf(position, kind, "", old));
    const isPlaceholder = latest?.seq === head && textOf(latest) === "";
    const isContinued = model?.systemPromptUpdate === "in-history" && !isPlaceholder;
    return [draftOf(position, kind, text, isContinued ? undefined : latest)];
  };
  return [
    ...placeholder,
    ...update("system-prompt", prompt.system),
    ...update("runtime-context", prompt.runtimeContext),
  ];
}

/** The messages for a model that takes system text only at the start: the latest of each kind, then everything else. */
export function systemFirst(messages: readonly ModelMessage[]): ModelMessage[] {
  const latest = new Map<string, ModelMessage>();
  const others: ModelMessage[] = [];
  for (const message of messages) {
    if (message.role === "system") latest.set(message.source.kind, message);
    else others.push(message);
  }
  return [...latest.values()].concat(others);
}

function draftOf(position: StepPosition, kind: SystemKind, text: string, replaced?: SystemEvent): SessionEventDraft {
  const content = text === "" ? [] : [{ type: "text", text } as const];
  const data = { ...position, message: createMessage({ role: "system", content, source: { kind } }) };
  if (replaced === undefined) return { type: "system/message", data, surfaceOp: "append" };
  const { seq } = replaced;
  return { type: "system/message", data, surfaceOp: { startSeq: seq, endSeq: seq }, sourceEventSeqs: [seq] };
}

/** The system messages in the order in which the model sees them. */
function systemEventsOf(session: Session): SystemEvent[] {
  const events: SystemEvent[] = [];
  for (const seq of session.surface.nodes) {
    const event = session.eventAt(seq);
    if (event?.type === "system/message") events.push(event);
  }
  return events;
}

function textOf(event: SystemEvent | undefined): string {
  const block = event?.data.message.content[0];
  return block?.type === "text" ? block.text : "";
}
