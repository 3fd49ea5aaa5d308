import { type Stage, stageQuestionPrompt } from "@plenvaro/support-core/learning";
import type { SupportThread, ThreadLedger } from "./judgment/thread-ledger.ts";
import type { AskModel } from "./support-model.ts";

const ANSWER = /\b(?:presales|postsales|unclear)\b/i;

/** Whether a customer has bought already. The model is asked once for each conversation, and its facts are picked by it. */
export async function stageOfThread(
  ledger: ThreadLedger,
  ask: AskModel,
  { text, thread_id }: { text: string; thread_id: string },
): Promise<Stage | undefined> {
  const stage = ledger.get(thread_id)?.stage ?? stageIn(await ask({ ...QUESTION, prompt: stageQuestionPrompt(text) }));
  // Without an answer, the next mail asks again.
  if (stage === undefined) return undefined;
  const row: Omit<SupportThread, "id"> = ledger.get(thread_id) ?? { messages: 0, agent_replies: 0, counted: [] };
  if (row.stage === undefined) ledger.set(thread_id, { ...row, stage });
  return stage === "unclear" ? undefined : stage;
}

const QUESTION = { run_id: "run_support_stage", purpose: "classify" } as const;

function stageIn(answer = ""): SupportThread["stage"] {
  return ANSWER.exec(answer)?.[0].toLowerCase() as SupportThread["stage"];
}
