import { deadline, timeoutOf } from "@quorvane-ai/kiv-util-timeout";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import type { Context } from "@quorvane-ai/trellon";
import type { ToolResult } from "./batch.ts";
import { fuseToolSignals } from "./fuse-signals.ts";
import type { PendingCall } from "./pending-call.ts";
import { normalizeDispatchResult, reviewedResult } from "./foreign-result.ts";
import { approveSandboxMode } from "./sandbox-approval.ts";
import type { ToolDefinition } from "./tool-definition.ts";
import { toolErrorMessage, ToolNotFoundError, ToolRefusedError } from "./tool-errors.ts";
import type { PreExecuteDecision } from "./tool-events.ts";
import type { ToolExecution } from "./tool-execution.ts";
import {
  createSuccessResult,
  failureResult,
  materializeFinalResult,
  toolAbortedBeforeDispatchResult,
  toolAbortedResult,
} from "./tool-result.ts";
import { UnfinishedWork } from "./unfinished-work.ts";

const TOOL_TIMEOUT = "TOOL_TIMEOUT";
const REVIEW_TIMEOUT = "TOOL_REVIEW_TIMEOUT";
/** How long the hooks after a call may still take once the call is aborted. */
const REVIEW_GRACE_MS = 1000;
const REPORT_TIMEOUT = "TOOL_REPORT_TIMEOUT";
/** How long an aborted tool may take to report its partial work: enough to finish one write on a slow disk. */
const REPORT_GRACE_MS = 10_000;

/** Takes a call through the hooks before its tool, the tool itself, and the hooks after it. */
export class CallRunner {
  private readonly ctx: Context;
  private readonly concluding = new WeakSet<object>();
  private readonly unfinished = new UnfinishedWork();

  constructor(ctx: Context) {
    this.ctx = ctx;
  }

  concludeTurn({ token }: ToolExecution): void {
    this.concluding.add(token);
  }

  /** Waits for what earlier calls of the agent have left running, or until the call is aborted. */
  async untilQuiet({ execution: { agent, signal } }: PendingCall): Promise<void> {
    const end = this.unfinished.end(agent);
    // The caller looks at the signal next.
    if (end) await waitFor(end, signal).catch(() => {});
  }

  /** The result of a call whose turn never came. */
  leaveOut(call: PendingCall): ToolResult {
    return this.finish(call, toolAbortedBeforeDispatchResult());
  }

  /** Never fails: whatever goes wrong becomes the result. */
  async run(call: PendingCall): Promise<ToolResult> {
    const { execution } = call;
    const { signal } = execution;
    const result = await this.outcomeOf(call);
    // The tool's own deadline and the hook's signal end with the tool.
    if (execution.signal !== signal && !execution.signal.aborted) execution.signal = signal;
    if (call.gate === undefined) return this.finish(call, await this.reviewInTime(call, result, signal));
    // Post-execute hooks undo what pre-execute hooks have set up, so they wait for those to end.
    const review = (): Promise<ToolResult> => this.review(call, result);
    this.unfinished.add(execution.agent, call.gate.then(review, review));
    return this.finish(call, result);
  }

  private async outcomeOf(call: PendingCall): Promise<ToolResult> {
    const { execution, registration, fault } = call;
    try {
      if (registration === undefined || fault !== undefined) throw fault;
      const { definition } = registration;
      const decision = await this.askHooks(call);
      if (decision.kind === "answer") {
        return normalizeDispatchResult(execution, definition, decision.result, this.concluding.has(execution.token));
      }
      if (decision.kind !== "allow") {
        throw new ToolRefusedError(decision.reason, decision.info ?? { code: "TOOL_DENIED" });
      }
      await approveSandboxMode(this.ctx, call, definition);
      if (call.isWithdrawn()) throw new ToolNotFoundError(execution.name);

      using fused = decision.signal && fuseToolSignals(execution.signal, decision.signal);
      if (fused) execution.signal = fused.signal;
      const { timeoutMs } = definition;
      using limit = timeoutMs === undefined ? undefined : deadline(execution.signal, timeoutMs, TOOL_TIMEOUT);
      if (limit) execution.signal = limit.signal;
      execution.signal.throwIfAborted();
      call.isDispatched = true;
      const value = await this.callTool(definition, execution);
      return createSuccessResult(execution, definition, value, this.concluding.has(execution.token));
    } catch (error) {
      const { signal } = execution;
      if (!signal.aborted) return failureResult(error);
      const timeout = timeoutOf(signal, TOOL_TIMEOUT);
      if (timeout) return failureResult(timeout);
      return abortedResult(call);
    }
  }

  private askHooks(call: PendingCall): Promise<PreExecuteDecision> {
    const { carrier, execution } = call;
    execution.signal.throwIfAborted();
    const allow = async (): Promise<PreExecuteDecision> => ({ kind: "allow" });
    const gate = Promise.try(() => this.ctx.waterfall(carrier, "tools/pre-execute", execution, allow));
    const close = (): void => {
      call.gate = undefined;
    };
    call.gate = gate;
    gate.then(close, close);
    return waitFor(gate, execution.signal);
  }

  private async callTool(definition: ToolDefinition, execution: ToolExecution): Promise<unknown> {
    const { agent, arguments: args, signal } = execution;
    const work = Promise.try(() => definition.execute(args, execution));
    try {
      return await waitFor(work, signal);
    } catch (error) {
      if (!signal.aborted) throw error;
      this.unfinished.add(agent, work);
      if (!definition.reportsPartialWork) throw error;
      using grace = deadline(undefined, REPORT_GRACE_MS, REPORT_TIMEOUT);
      return await waitFor(work, grace.signal);
    }
  }

  /**
   * An aborted call doesn't wait for hooks that hang. Its result goes with them, since they might have held it back.
   */
  private async reviewInTime(call: PendingCall, result: ToolResult, signal: AbortSignal): Promise<ToolResult> {
    const review = this.review(call, result);
    try {
      return await waitFor(review, signal);
    } catch {
      // A review never fails, so it was the signal.
      using grace = deadline(undefined, REVIEW_GRACE_MS, REVIEW_TIMEOUT);
      return await waitFor(review, grace.signal).catch(() => {
        this.unfinished.add(call.execution.agent, review);
        return abortedResult(call, result);
      });
    }
  }

  private async review({ carrier, execution, registration }: PendingCall, result: ToolResult): Promise<ToolResult> {
    try {
      const accept = async () => ({ kind: "accept" }) as const;
      const decision = await this.ctx.waterfall(carrier, "tools/post-execute", execution, result, accept);
      return reviewedResult(execution, registration?.definition, result, decision);
    } catch (error) {
      return failureResult(error, result.additionalContexts);
    }
  }

  private finish(call: PendingCall, result: ToolResult): ToolResult {
    const final = projectedResult(call, result);
    this.notifyResult(call, final);
    return final;
  }

  private notifyResult({ carrier, execution }: PendingCall, result: ToolResult): void {
    Object.freeze(execution);
    const warn = (error: unknown): void => {
      const call = `tool "${execution.name}" (${execution.callId})`;
      this.ctx.logger.warn("%s", `${call}: tools/result observer failed: ${toolErrorMessage(error)}`);
    };
    try {
      const observers = this.ctx.events.dispatch("emit", [carrier, "tools/result", execution, result]);
      for (const observer of observers) Promise.try(() => observer(execution, result)).catch(warn);
    } catch (error) {
      // The dispatch itself failed, so no observer was called.
      warn(error);
    }
  }
}

function abortedResult({ isDispatched }: PendingCall, prior?: ToolResult): ToolResult {
  return isDispatched ? toolAbortedResult(prior) : toolAbortedBeforeDispatchResult(prior);
}

/** What the tool itself makes of the content. */
function projectedResult({ execution, registration }: PendingCall, result: ToolResult): ToolResult {
  try {
    const content = registration?.definition.projectContent?.(execution, result);
    return content ? materializeFinalResult({ ...result, content }, execution.name) : result;
  } catch (error) {
    return failureResult(error, result.additionalContexts);
  }
}
