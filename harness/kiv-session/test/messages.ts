/*
 * Builds messages, event drafts and small logs for the tests. The message builders fill in ids and
 * sources, the draft builders wrap messages as events that append to the surface, and replacing
 * turns such a draft into a replacement. Drafts carry no seq or time: a session assigns them on
 * append, or logOf does so by position. Ids are derived from the words or the call id, so equal
 * input gives equal ids.
 */
import { MessageId, SessionSeq, ToolCallId } from "@quorvane-ai/kiv-brand";
import type { ContentBlock, ToolMessage, UserMessage } from "@quorvane-ai/kiv-llm";
import type { SessionEvent, SessionEventDraft } from "@quorvane-ai/kiv-session";

const text = (words: string): ContentBlock => ({ type: "text", text: words });
const image = {
  type: "image",
  attachment: { attachmentId: "sha256:0", mediaType: "image/png", bytes: 1, width: 1, height: 1 },
} as const;

export const seqs = (...places: number[]): SessionSeq[] => places.map(SessionSeq);

export function userMessage(words: string, images = 0): UserMessage {
  // The text always comes first, so image 0 is content[1]. All images are one shared object.
  const content = [text(words), ...Array.from({ length: images }, () => image)];
  return { id: MessageId(`user ${words}`), role: "user", content, source: { kind: "user" } };
}

export function toolMessage(callId: string, words = "done"): ToolMessage {
  const source = { kind: "tool", callId };
  return {
    id: MessageId(`result ${callId}`),
    role: "tool",
    toolCallId: ToolCallId(callId),
    content: [text(words)],
    source,
  };
}

export function user(words: string, images = 0): SessionEventDraft {
  return { type: "user/message", data: userMessage(words, images), surfaceOp: "append" };
}

export function system(words: string): SessionEventDraft {
  const content = [text(words)];
  const message = {
    id: MessageId(`system ${words}`),
    role: "system",
    content,
    source: { kind: "system-prompt" },
  } as const;
  return { type: "system/message", data: { turn: 1, step: 1, message }, surfaceOp: "append" };
}

/** An answer with these words, if any, that calls tools by these ids. */
export function answer(words: string, ...calls: string[]): SessionEventDraft {
  // Empty words leave out the text block, which gives an answer made of tool calls alone.
  const content: ContentBlock[] = words === "" ? [] : [text(words)];
  for (const id of calls) content.push({ type: "tool-call", id: ToolCallId(id), name: "read", arguments: "{}" });
  const source = { kind: "model", provider: "p", model: "m" };
  const message = { id: MessageId(`answer ${words}`), role: "assistant", content, source } as const;
  return { type: "assistant/message", data: { turn: 1, step: 1, stream: [], message }, surfaceOp: "append" };
}

export function call(id: string): SessionEventDraft {
  // Has no surfaceOp, because a started call is recorded in the log without becoming a node. The
  // name and arguments match those that answer gives its calls.
  return { type: "tool/call", data: { callId: ToolCallId(id), name: "read", arguments: "{}" } };
}

export function result(id: string, words?: string): SessionEventDraft {
  return { type: "tool/result", data: { message: toolMessage(id, words) }, surfaceOp: "append" };
}

/** The message in place of the surface nodes from `start` to `end`, made from `sources`. */
export function replacing<Draft extends SessionEventDraft>(
  draft: Draft,
  start: number,
  end: number,
  ...sources: number[]
): Draft {
  // Takes the place of the draft's own "append", since it is spread after the draft. Both ends are
  // seqs on the surface, not indexes, and both are replaced.
  const surfaceOp = { startSeq: SessionSeq(start), endSeq: SessionSeq(end) };
  // Without sources the member is missing altogether rather than an empty list.
  return { ...draft, surfaceOp, ...(sources.length > 0 && { sourceEventSeqs: seqs(...sources) }) };
}

/** The drafts as the events of a log. */
export function logOf(...drafts: SessionEventDraft[]): SessionEvent[] {
  // The seq is the place in the list, as a log requires, so the third draft gets seq 2 and time
  // 1002. Nothing is validated here.
  return drafts.map((draft, seq) => ({ seq, time: 1000 + seq, ...draft }) as unknown as SessionEvent);
}
