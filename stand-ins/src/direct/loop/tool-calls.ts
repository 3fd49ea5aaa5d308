/*
 * Carries out the tool calls of a model's step one after another and turns each outcome into the
 * text that the model reads. A call goes through the check for a closed turn, the gates and the
 * tool itself, then through redaction and the bookkeeping of success or failure. The call list and
 * the guards on the shared turn feed the checks of the next call, so calls must not run side by
 * side.
 */
import { redactOutboundText } from "@plenvaro/contracts";
import type { ToolResult } from "@plenvaro/contracts/runs";
import { cutText, isReadOnlyToolName } from "@plenvaro/contracts/text";
import { softFailureOf, type ToolCall } from "@plenvaro/model-gateway";
import { messageOf } from "@quorvane-ai/kiv-error";
import { isRecord, waitFor } from "@quorvane-ai/kiv-util-values";
import { DRAFT_TOOL, STAGE_TOOL } from "../catalogue/tool-names.ts";
import { repeatHaltDenial } from "../guards/repeat-failure.ts";
import { gateToolCall, notInAllowlist, toolArgsDenial } from "../guards/tool-gate.ts";
import { inferRefs, ordersIn } from "../orders/order-view.ts";
import { NO_NEW_RESULTS_STEP, REPEAT_CALL_STEP } from "../progress-steps.ts";
import { failureText, toolResultContent } from "../results/tool-result-content.ts";
import { isOutOfTokens } from "./budget.ts";
import { draftReply, stageRefund } from "./hand-in.ts";
import { reportProgress, type Turn } from "./running-turn.ts";

const OVER_BUDGET = "budget_exhausted：这一轮的额度用完了，这次调用没有执行。";
const STOPPED = "运行被停下了，没等到这次调用的结果。";
const LONGEST_REASON = 4000;

/** Runs the calls of one step in their order. Each gets its message, also one that isn't run: providers insist. */
export async function runToolCalls(turn: Turn, calls: ToolCall[]): Promise<void> {
  for (const call of calls) {
    const { content } = await runToolCall(turn, call);
    // The message goes in before the abort check, so a call that has run keeps its answer in the
    // history even when the run stops here.
    turn.messages.push({ role: "tool", tool_call_id: call.id, name: call.name, content });
    turn.signal.throwIfAborted();
  }
}

/** `content` is what a model reads of the result. */
export async function runToolCall(turn: Turn, call: ToolCall): Promise<{ result: ToolResult; content: string }> {
  // A closed turn returns before any event is sent and before the call is added to turn.calls, so
  // the model gets an answer but the refused call counts for nothing.
  const reason = closedFor(turn);
  if (reason !== undefined) return { result: { status: "blocked", reason }, content: failureText("blocked", reason) };
  turn.sink({ type: "tool.call", call_id: call.id, tool: call.name, input: call.input });
  const result = redacted(await resultOf(turn, call));
  const content = result.status === "ok" ? noteSuccess(turn, call, result.data) : noteFailure(turn, call, result);
  const soft = result.status === "ok" ? softFailureOf(content)?.kind : undefined;
  // Calls that a gate refused are added too, so they use up max_tool_calls like those that ran.
  turn.calls.push({ tool: call.name, status: result.status, soft });
  // The guard looks on after the call has run, so a repeat earns a warning below the result and is
  // not prevented.
  const warning = turn.guards.repeatCall.observe(call.name, call.input);
  if (!warning) return { result, content };
  reportProgress(turn, REPEAT_CALL_STEP, warning.count);
  return { result, content: `${content}\n\n${warning.text}` };
}

/** Why the turn makes no further call. */
function closedFor(turn: Turn): string | undefined {
  const halt = turn.guards.repeatFailure.halted();
  if (halt) return repeatHaltDenial(halt);
  // Counts the calls before this one: with a budget of 3, the fourth call finds a length of 3 and
  // is refused. A halt returns earlier and leaves the flag as it was.
  turn.outOfCalls = turn.calls.length >= turn.request.budget.max_tool_calls;
  return turn.outOfCalls || isOutOfTokens(turn) ? OVER_BUDGET : undefined;
}

async function resultOf(turn: Turn, call: ToolCall): Promise<ToolResult> {
  const { request, signal, operations, guards } = turn;
  const { name, input } = call;
  // The web guard is asked only when the gates have no objection, so a call they deny never
  // reaches take.
  const refusal = denialOf(turn, call) ?? guards.web.take(name, input);
  if (refusal !== undefined) return { status: "blocked", reason: refusal };
  // Each return in here awaits its promise, since a rejection would otherwise slip past the catch.
  try {
    // A stop waits for these two, so that the result names every card that was made.
    if (name === DRAFT_TOOL) return await draftReply(turn, input);
    if (name === STAGE_TOOL) return await stageRefund(turn, input);
    return await waitFor(operations.callTool({ name, input, request, signal }), signal);
  } catch (error) {
    // A throw becomes a result, so one failing tool doesn't end the loop. Once the signal is
    // aborted, the reason is STOPPED, whatever the error said.
    return { status: "error", reason: signal.aborted ? STOPPED : messageOf(error) };
  }
}

/**
 * Gives the first objection: the gate's, then that of a name which the prompt doesn't list, then
 * that of the arguments. Undefined lets the call go on.
 */
function denialOf({ request, prompt, sideEffectOf }: Turn, { name, input }: ToolCall): string | undefined {
  const gate = gateToolCall(name, request, sideEffectOf);
  if (!gate.allowed) return gate.reason;
  // The gate lets every output tool pass, also one that this run is not expected to use.
  return prompt.tools.some((tool) => tool.name === name) ? toolArgsDenial(name, input) : notInAllowlist(name);
}

/** A failure's reason reaches the model, the log and the person. A tool's error may echo a key. */
function redacted(result: ToolResult): ToolResult {
  if (result.status === "ok") return result;
  // Redaction comes before the cut, because a key that was cut in half might no longer be
  // recognised.
  return { ...result, reason: cutText(redactOutboundText("tool_result", result.reason), LONGEST_REASON) };
}

function noteSuccess(turn: Turn, { id, name, input }: ToolCall, data: unknown): string {
  const refs = inferRefs(data);
  turn.sink({ type: "tool.result", call_id: id, status: "ok", ...(refs.length > 0 && { provenance_added: refs }) });
  turn.guards.repeatFailure.record({ tool: name, status: "ok" });
  // An order that is seen again gets its newer view.
  for (const order of ordersIn(data)) turn.orders.set(order.id, order);
  // Once set, the flag stays set. Read-only tools are left out, since a lookup may return the id
  // of a card that it didn't make.
  turn.madeCard ||= !isReadOnlyToolName(name) && namesCard(data);

  const definition = turn.prompt.tools.find((tool) => tool.name === name);
  const content = toolResultContent(name, input, data, definition);
  const stale = turn.guards.noNewResults.observe(name, data);
  if (!stale) return content;
  reportProgress(turn, NO_NEW_RESULTS_STEP, stale.seen);
  return `${content}\n\n${stale.text}`;
}

function noteFailure(turn: Turn, { id, name }: ToolCall, result: Exclude<ToolResult, { status: "ok" }>): string {
  const { status, reason } = result;
  turn.sink({ type: "tool.result", call_id: id, status, reason });
  // This record is what a later halted() judges by, both in closedFor and before the next model
  // step.
  turn.guards.repeatFailure.record({ tool: name, status, reason });
  return failureText(status, reason, status === "blocked" ? result.next : undefined);
}

function namesCard(data: unknown): boolean {
  if (!isRecord(data)) return false;
  const { approval_item_id, change_id, approval_item_ids } = data;
  // Flattening opens the list of ids, so approval_item_ids of ["a1"] counts as a card, while an
  // empty list or a null does not.
  return [approval_item_id, change_id, approval_item_ids].flat().some((id) => typeof id === "string");
}
