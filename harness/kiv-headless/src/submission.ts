import { type Agent, turnBoundaryOf } from "@quorvane-ai/kiv-agent";
import type {} from "@quorvane-ai/kiv-commands";
import { HarnessError } from "@quorvane-ai/kiv-error";
import { createUserMessage } from "@quorvane-ai/kiv-llm";
import type { Session } from "@quorvane-ai/kiv-session";
import type { Context } from "@quorvane-ai/trellon";
import { type RunSummary, summarize } from "./run-summary.ts";

/** What became of the text that a run was given. */
export type Submission =
  | { readonly kind: "prompt" | "interrupted" }
  | { readonly kind: "command"; readonly text: string }
  | { readonly kind: "failed"; readonly error: unknown };

/** Runs the command with which the text begins. Any other text goes to the model, whether it has a slash or not. */
export async function submit(ctx: Context, agent: Agent, text: string, signal: AbortSignal): Promise<Submission> {
  try {
    const result = (await ctx.get("commands")?.execute(agent, text, { signal }))?.result;
    if (result?.kind === "error") return { kind: "failed", error: new HarnessError(result.text, "COMMAND_FAILED") };
    if (result) return { kind: "command", text: result.text ?? "" };
    signal.throwIfAborted();
    agent.followup(createUserMessage({ content: [{ type: "text", text }], source: { kind: "user" } }));
    return { kind: "prompt" };
  } catch (error) {
    return signal.aborted ? { kind: "interrupted" } : { kind: "failed", error };
  }
}

/** A command's text comes before the answer of the turns that followed it. It is complete without any. */
export function summarizeSubmission(submission: Submission, session: Session, firstSeq: number): RunSummary {
  const summary = summarize(session, firstSeq);
  if (submission.kind !== "command") return summary;
  const text = [submission.text, summary.text].filter(Boolean).join("\n\n");
  if (turnBoundaryOf(session).openTurnStartSeq !== null) return { text };
  return { text, reason: summary.reason ?? { kind: "completed" } };
}
