/*
 * Takes a batch call by call, waits for a free place, and lets the `CallRunner` carry out each
 * pending call. Results are stored by the call's index, so they keep the batch's order even when a
 * later call ends first. An error that escapes a run stops further starts and is thrown once the
 * running calls have ended.
 */
import { assertPositiveInteger } from "@quorvane-ai/kiv-util-timeout";
import type { Context } from "@quorvane-ai/trellon";
import type { ToolBatch, ToolBatchOutcome, ToolCall, ToolResult } from "./batch.ts";
import { CallRunner } from "./call-runner.ts";
import { executionMode, type PendingCall, pendingCall } from "./pending-call.ts";
import { RunningCalls } from "./running-calls.ts";
import type { ToolExecution } from "./tool-execution.ts";
import type { ToolRegistry } from "./tool-registry.ts";

/** Runs batches of calls: those that may, beside each other, and each of the others alone, in the order of the batch. */
export class ToolExecutionPipeline {
  private readonly registry: ToolRegistry;
  private readonly runner: CallRunner;

  constructor(ctx: Context, registry: ToolRegistry) {
    this.registry = registry;
    this.runner = new CallRunner(ctx);
  }

  async executeToolBatch(batch: ToolBatch): Promise<ToolBatchOutcome> {
    const { calls, signal, maxParallel = 8 } = batch;
    assertPositiveInteger("maxParallel", maxParallel);
    const running = new RunningCalls();
    const results: ToolResult[] = [];
    const failures: unknown[] = [];

    for (const [place, call] of calls.entries()) {
      // Frees one place for this call: with the default of 8, it waits until at most 7 are
      // running. The tool is looked up only afterwards.
      await running.untilAtMost(maxParallel - 1);
      const pending = pendingCall(call, batch, this.registry);
      const isAlone = executionMode(pending) === "exclusive";
      if (isAlone) {
        await running.untilAtMost(0);
        await this.runner.untilQuiet(pending);
      }
      // Checked after the waits, since a call may have failed during them.
      if (failures.length > 0) break;
      // After an abort the loop goes on, so that each remaining call still gets a result.
      if (signal.aborted) {
        results[place] = this.runner.leaveOut(pending);
        continue;
      }
      // Both outcomes are handled here, so `run` itself never rejects and awaiting it can't leave
      // the loop early.
      const run = this.runStarted(pending, call, batch).then(
        (result) => void (results[place] = result),
        (error: unknown) => void failures.push(error),
      );
      if (isAlone) await run;
      else running.add(run);
    }
    await running.untilAtMost(0);
    if (failures.length > 0) throw failures[0];
    return { results: results.map((result) => ({ result })) };
  }

  concludeTurn(execution: ToolExecution): void {
    this.runner.concludeTurn(execution);
  }

  private async runStarted(pending: PendingCall, call: ToolCall, batch: ToolBatch): Promise<ToolResult> {
    // If `onStart` fails, the call isn't run and the batch fails.
    await batch.onStart?.(call);
    const result = await this.runner.run(pending);
    batch.onResult?.(call, result);
    return result;
  }
}
