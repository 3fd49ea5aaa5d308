import type { SessionId, TurnEndReason } from "@quorvane-ai/kiv-session";
import { type Ending, isCompleted } from "./ending.ts";

type Output = Pick<NodeJS.WriteStream, "write" | "once">;

export interface Channels {
  readonly stdout: Output;
  readonly stderr: Output;
}

/** Reports as one line of JSON. */
export function reportJson({ stdout }: Channels, sessionId: SessionId | undefined, ending: Ending): Promise<void> {
  return write(stdout, `${JSON.stringify({ sessionId, ...ending })}\n`);
}

/** The answer goes to standard output, and everything else that there is to say to standard error. */
export async function reportText({ stdout, stderr }: Channels, ending: Ending): Promise<void> {
  if ("error" in ending) return write(stderr, `kiv: ${ending.error.message}\n`);
  if (isCompleted(ending) || ending.text !== "") await write(stdout, `${ending.text}\n`);
  if (!isCompleted(ending)) await write(stderr, `kiv: ${shortfallOf(ending.reason)}\n`);
}

/** Settles when the text has left the process. */
export function write(stream: Output, text: string): Promise<void> {
  const written = Promise.withResolvers<void>();
  // A reader that has gone is also an event, and would end the process where nobody listens.
  stream.once("error", written.reject);
  stream.write(text, (error) => (error ? written.reject(error) : written.resolve()));
  return written.promise;
}

function shortfallOf({ kind }: TurnEndReason): string {
  switch (kind) {
    case "aborted":
      return "the run was interrupted; go on with --session";
    case "max-tokens":
      return "the answer is cut off: it reached the most tokens that one may have";
    case "blocked":
      return "a plugin kept the prompt from the model";
    default:
      return `the turn ended early (${kind})`;
  }
}
