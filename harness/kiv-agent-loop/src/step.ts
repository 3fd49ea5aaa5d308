import type { ModelSelection, PreStepDecision } from "@quorvane-ai/kiv-agent";
import type { UserMessage } from "@quorvane-ai/kiv-llm";
import type { StepPosition, TurnEndReason } from "@quorvane-ai/kiv-session";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import { askModel } from "./ask-model.ts";
import type { Step, Turn } from "./running-turn.ts";
import { answerOpenCalls, runToolCalls } from "./tool-calls.ts";

/** What a step is run for: to answer what somebody has to say, or the results of the step before. */
export type StepPurpose = "input" | "results";

/** Runs one step. Returns why the turn ends with it, or what the next step is for. */
export async function runStep(turn: Turn, number: number, purpose: StepPurpose): Promise<TurnEndReason | StepPurpose> {
  const { agent, signal } = turn;
  const { session } = agent;
  signal.throwIfAborted();
  const modelSelection = agent.model.current();
  const decision = await decide(turn, number, modelSelection);
  if (decision.kind === "reject") return { kind: "blocked" };
  if (purpose === "input" && decision.messages.length === 0) return { kind: "completed" };

  const position: StepPosition = { turn: turn.number, step: number };
  const { seq } = session.append("step/start", position);
  try {
    return await work({ turn, position, modelSelection }, decision.messages);
  } finally {
    answerOpenCalls(session, seq);
    session.append("step/end", position);
  }
}

/** Takes the waiting messages, and asks everybody what the model is to see of them and what else. */
function decide(turn: Turn, step: number, modelSelection: ModelSelection | undefined): Promise<PreStepDecision> {
  const { dispatch, signal } = turn;
  const messages = turn.claim(step === 1);
  const event = { turn: turn.number, step, messages, signal, modelSelection };
  const enterAll = async (): Promise<PreStepDecision> => ({ kind: "enter", messages });
  return waitFor(dispatch.waterfall("agent/pre-step", event, enterAll), signal);
}

async function work(step: Step, entered: readonly UserMessage[]): Promise<TurnEndReason | StepPurpose> {
  const { turn } = step;
  const { content, finish, toolSet } = await askModel(step, entered);
  turn.signal.throwIfAborted();
  // The last call may have been cut short, so none is run.
  if (finish === "max-tokens") return { kind: "max-tokens" };
  const calls = content.filter((block) => block.type === "tool-call");
  if (calls.length === 0) return turn.isSteered() ? "input" : { kind: "completed" };
  const { concludesTurn } = await runToolCalls(turn, toolSet, calls);
  turn.signal.throwIfAborted();
  return concludesTurn ? { kind: "completed" } : "results";
}
