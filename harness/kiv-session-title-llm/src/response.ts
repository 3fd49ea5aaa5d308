/*
 * Reads a model's streamed answer up to its finish chunk and reduces it to one title line, or
 * throws. How the answer finished is judged before its text, so a title cut off by the token limit
 * is refused even if it reads well.
 */
import { BlockAssembler, type ContentBlock, LlmError, type StreamChunk } from "@quorvane-ai/kiv-llm";
import { normalizeSessionTitle } from "@quorvane-ai/kiv-session-title";

const EMPHASIS_WRAPPER = /^(?<marker>\*{1,3}|_{1,3})(?<inner>.+)\k<marker>$/;

/** The title in a model's answer. */
export async function titleFromResponse(chunks: AsyncIterable<StreamChunk>): Promise<string> {
  const assembler = new BlockAssembler();
  const finish = await terminalFinish(chunks, assembler);
  if (finish === "max-tokens")
    throw new LlmError("session-title-llm: title output reached maxOutputTokens", "MAX_TOKENS");
  const content = assembler.blocks();
  // An answer may finish with "stop" and still hold a tool call, so the blocks are checked too.
  if (finish === "tool-calls" || content.some(({ type }) => type === "tool-call")) {
    throw new LlmError("session-title-llm: title output must contain text only", "MALFORMED_RESPONSE");
  }
  // The line is picked first because normalizing folds line breaks into spaces, which would make
  // the whole answer the title.
  const title = normalizeSessionTitle(withoutEmphasis(firstLine(content)));
  if (title === "") throw new LlmError("session-title-llm: title model produced no text", "EMPTY_RESPONSE");
  return title;
}

async function terminalFinish(chunks: AsyncIterable<StreamChunk>, assembler: BlockAssembler) {
  for await (const chunk of chunks) {
    assembler.push(chunk);
    if (chunk.type !== "finish") continue;
    const { reason } = chunk;
    if (reason.kind === "error" || reason.kind === "aborted") throw LlmError.fromFailure(reason.failure);
    return reason.kind;
  }
  // Reached when the stream ends without a finish chunk; the text so far may be incomplete.
  throw new LlmError("session-title-llm: the model's answer has no end", "MALFORMED_RESPONSE");
}

function firstLine(content: readonly ContentBlock[]): string {
  const text = content.flatMap((block) => (block.type === "text" ? block.text : [])).join(" ");
  return (text.split(/\r?\n/).find((line) => line.trim() !== "") ?? "").trim();
}

/** "*One* or *two*" begins and ends with a marker too, but is not wrapped in it. */
function withoutEmphasis(line: string): string {
  const { marker, inner } = EMPHASIS_WRAPPER.exec(line)?.groups ?? {};
  // For "*One* or *two*" the inner part is "One* or *two", which still holds the marker, so the
  // line stays whole.
  return marker === undefined || inner === undefined || inner.includes(marker) ? line : inner;
}
