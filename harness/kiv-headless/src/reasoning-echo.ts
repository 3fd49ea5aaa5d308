import type { Agent } from "@quorvane-ai/kiv-agent";
import type { StreamChunk } from "@quorvane-ai/kiv-llm";
import type { Context } from "@quorvane-ai/trellon";

type TextSink = Pick<NodeJS.WritableStream, "write">;

/** Writes an agent's reasoning as it comes, under one header for each run of it. Returns the way to stop. */
export function streamReasoning(ctx: Context, agent: Agent, stderr: TextSink): () => Promise<void> {
  let isOpen = false;
  let endedLine = true;

  const close = (): void => {
    if (isOpen && !endedLine) stderr.write("\n");
    isOpen = false;
  };
  const echo = (text: string): void => {
    if (text === "") return;
    if (!isOpen) stderr.write("kiv: reasoning:\n");
    isOpen = true;
    stderr.write(text);
    endedLine = text.endsWith("\n");
  };

  const stop = ctx.on("agent/assistant-stream", ({ agent: speaker, frame }) => {
    if (speaker !== agent) return;
    if (frame.type !== "chunk") close();
    else if (frame.chunk.type === "reasoning-delta") echo(frame.chunk.text);
    else if (!continuesReasoning(frame.chunk)) close();
  });
  return () => {
    close();
    return stop();
  };
}

/** Whether more reasoning may follow a chunk as if nothing had been between. */
function continuesReasoning(chunk: StreamChunk): boolean {
  switch (chunk.type) {
    case "block-start":
      return chunk.blockType === "reasoning";
    case "block-end":
      return chunk.block.type === "reasoning";
    default:
      return chunk.type === "usage";
  }
}
