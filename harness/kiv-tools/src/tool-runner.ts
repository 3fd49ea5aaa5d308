import type { Agent } from "@quorvane-ai/kiv-agent";
import type { ToolSet } from "@quorvane-ai/kiv-system-prompt";
import type { ToolBatch, ToolBatchOutcome } from "./batch.ts";

/** What an agent needs of the tools. */
export interface ToolRunner {
  /** Chooses the tools that the agent has throughout its next step. Fails when it can't be told whether it has one. */
  toolSetOf(agent: Agent): ToolSet | Promise<ToolSet>;
  /**
   * Runs the calls. A call that fails, is refused or is aborted has a result that says so. When the signal fires, this
   * settles soon, and calls whose turn hasn't come are never started.
   */
  execute(batch: ToolBatch): Promise<ToolBatchOutcome>;
}
