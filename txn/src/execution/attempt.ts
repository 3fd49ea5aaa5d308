import type { ExecutionResult } from "@plenvaro/contracts";
import { messageOf } from "@quorvane-ai/kiv-error";
import { deadline } from "@quorvane-ai/kiv-util-timeout";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import type { TxnRuntime } from "../runtime.ts";

const NO_ANSWER = "等了太久没有回音，不知道做成没有。先去核对，再决定重试还是放弃。";

/**
 * Runs what reaches the outside, and books what came of it. What doesn't answer in time is booked as unknown, so that
 * its target is free for others; its answer is still booked when it comes.
 */
export async function attempt<Answer, T>(
  runtime: TxnRuntime,
  run: (signal: AbortSignal) => Promise<Answer | ExecutionResult>,
  book: (result: Answer | ExecutionResult) => Promise<T>,
): Promise<T> {
  using limit = deadline(undefined, runtime.policy.answer_timeout_ms, "no_answer");
  const { signal } = limit;
  const answer = run(signal);
  let result: Answer | ExecutionResult;
  try {
    result = await waitFor(answer, signal);
  } catch (error) {
    // Nobody can tell whether it failed before the target was reached, or after.
    result = { status: "unknown", error: { message: signal.aborted ? NO_ANSWER : messageOf(error) } };
    // A late rejection tells nothing new: the outcome stays unknown.
    if (signal.aborted) answer.then(book, () => undefined).catch((failure: unknown) => runtime.report(failure));
  }
  return await book(result);
}

/** Waits for a lookup that precedes an attempt, under the same time limit. */
export async function answerOf<T>({ policy }: TxnRuntime, question: T | Promise<T>): Promise<T> {
  using limit = deadline(undefined, policy.answer_timeout_ms, "no_answer");
  return await waitFor(Promise.resolve(question), limit.signal);
}
