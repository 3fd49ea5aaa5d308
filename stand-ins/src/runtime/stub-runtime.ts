import type { AgentRuntime } from "@plenvaro/contracts/runs";
import type { AnsweredPolicy } from "@plenvaro/support-core/packs";
import type { TurnOptions } from "../direct/loop/running-turn.ts";

/**
 * `operations` is what the server hands to the port `runs.agentRuntime`, and `clock` the brand's. One runtime serves one
 * run there, but may serve any number.
 */
export interface StubRuntimeOptions extends TurnOptions {
  /** What the merchant has decided about customers' cases: `answered` of the support boundaries' module. */
  answeredBoundaries(): readonly AnsweredPolicy[];
  /** The name that people know a role by. */
  roleNameOf(role_id: string): string;
  /** Whether models are halted. The stub needs none, but an agent that goes on under that halt would be a surprise. */
  halted(): boolean;
  /** Equal seeds and requests give equal runs. */
  seed?: number;
}

/**
 * Runs an agent by fixed rules, without a model. It reads, stages and drafts through the same operations as the direct
 * runner, so rights, checks and budgets are real. What it has no script for, it says so and leaves alone.
 */
export function createStubRuntime(options: StubRuntimeOptions): AgentRuntime {
  return {
    name: "stub",
    capabilities: () => ({ tool_choice: false, streaming: false, followup: false, seedable: true }),
    health: async () => ({ ok: true, detail: "演示：按写好的剧本运行，不接模型" }),
    async run(request, sink, signal) {
      const { playRun } = await import("./play-run.ts");
      return playRun(options, { request, sink, signal, steering: undefined });
    },
  };
}
