import type { RequestErrorDecision } from "@quorvane-ai/kiv-agent";
import { type ContentBlock, LlmError, type UserMessage } from "@quorvane-ai/kiv-llm";
import type { ToolSet } from "@quorvane-ai/kiv-system-prompt";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import { type Briefing, briefingOf, recordRequest } from "./request.ts";
import { receiveAnswer } from "./receive-answer.ts";
import type { Step } from "./running-turn.ts";
import { systemMessages } from "./system-messages.ts";

export interface Answer {
  readonly content: readonly ContentBlock[];
  readonly finish: "stop" | "tool-calls" | "max-tokens";
  /** The tools that the model could choose from. */
  readonly toolSet: ToolSet;
}

/**
 * Puts messages before the model and returns its answer. A failed request is sent again for as long as somebody asks for
 * that, and each time built anew: what failed may have been mended in the session.
 */
export async function askModel(step: Step, entered: readonly UserMessage[]): Promise<Answer> {
  const { agent, ctx, dispatch, signal } = step.turn;
  let briefing = await enter(step, entered);
  for (;;) {
    const request = recordRequest(step, briefing);
    // Whatever happens from here on, the log knows what the model was asked.
    await waitFor(ctx.sessions.flush(agent.session), signal);
    dispatch.emit("agent/request", { request });
    const { content, finish } = await receiveAnswer(step, request);
    if (finish.kind !== "error" && finish.kind !== "aborted") {
      return { content, finish: finish.kind, toolSet: briefing.toolSet };
    }

    signal.throwIfAborted();
    const { failure } = finish;
    const giveUp = async (): Promise<RequestErrorDecision> => ({ kind: "fail" });
    const decision = dispatch.waterfall("agent/request-error", { failure, signal }, giveUp);
    if ((await waitFor(decision, signal)).kind !== "retry") throw LlmError.fromFailure(failure);
    briefing = await enter(step, [], briefing.toolSet);
  }
}

/** Enters messages into the conversation, after what the model has to know before it. */
async function enter(step: Step, messages: readonly UserMessage[], toolSet?: ToolSet): Promise<Briefing> {
  const { session } = step.turn.agent;
  let briefing: Briefing | undefined;
  try {
    briefing = await briefingOf(step, toolSet);
    return briefing;
  } finally {
    // What somebody said stays in the conversation, even if the model can't be asked this time.
    const told = systemMessages(session, step.position, briefing);
    const said = messages.map((data) => ({ type: "user/message", data, surfaceOp: "append" }) as const);
    if (told.length + said.length > 0) session.append([...told, ...said]);
  }
}
