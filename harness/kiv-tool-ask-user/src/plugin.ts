/*
 * Registers a tool that hands an agent's questions to the userQuestions service and returns the
 * batch of answers. The batch of questions is checked on the way, so an empty or ambiguous one is
 * refused before anybody is asked.
 */
import { defineTool, ToolArgsError, type ToolExecution } from "@quorvane-ai/kiv-tools";
import {
  ANSWER_BATCH_SCHEMA,
  ASK_USER_PARAMETERS,
  ASK_USER_TOOL,
  type QuestionArgument,
  type QuestionRequest,
  toQuestion,
} from "@quorvane-ai/kiv-user-questions";
import type { Context } from "@quorvane-ai/trellon";

export const name = "tool-ask-user";
export const inject = ["tools", "userQuestions"];

/** Lets an agent stop and ask the person. */
export function apply(ctx: Context): void {
  ctx.tools.register(
    defineTool({
      name: ASK_USER_TOOL,
      description:
        "Asks the user one or more questions and waits for the answers. " +
        "Use it for a choice that only the user can make, not for what you can find out yourself. " +
        "Offer options where you can; the user may also answer in their own words.",
      parameters: ASK_USER_PARAMETERS,
      output: { schema: ANSWER_BATCH_SCHEMA, render: (_, batch) => [{ type: "text", text: JSON.stringify(batch) }] },
      execute: ({ questions }, execution) => ctx.userQuestions.ask(questionRequest(questions, execution)),
    }),
  );
}

function questionRequest(questions: readonly QuestionArgument[], { agent, signal }: ToolExecution): QuestionRequest {
  if (questions.length === 0) throw new ToolArgsError(["questions must hold at least one question"]);
  // Answers refer to their question by id, so a repeated id would make them ambiguous. The Set
  // drops repeats: ids a, b, a leave a size of 2 against 3 questions, and the call is refused.
  if (new Set(questions.map(({ id }) => id)).size < questions.length) {
    throw new ToolArgsError(["each question must have an id of its own"]);
  }
  // Without a calling agent the key is left out altogether, not set to undefined. The signal is
  // that of the tool call, so the wait for answers is tied to it.
  return { questions: questions.map(toQuestion), ...(agent && { agent }), signal };
}
