import type { AgentRuntime } from "@plenvaro/contracts/runs";
import type { Gateway } from "@plenvaro/model-gateway";
import type { TurnOptions } from "./loop/running-turn.ts";

export interface DirectRuntimeOptions extends TurnOptions {
  /** Asked once for each run. What it throws, such as "no model yet", becomes the run's failure. */
  gateway: () => Promise<Pick<Gateway, "complete">>;
}

/**
 * Runs an agent straight against the model gateway, without the harness. A run never rejects: its last event is
 * "run.completed", "run.cancelled" or "run.failed", and its result keeps the cards that it made before that.
 */
export function createDirectRuntime(options: DirectRuntimeOptions): AgentRuntime {
  return {
    name: "direct",
    capabilities: () => ({ tool_choice: true, streaming: true, followup: true, seedable: false }),
    health: () =>
      options.gateway().then(
        () => ({ ok: true, detail: "运行直连模型网关" }),
        (error: unknown) => ({ ok: false, detail: error instanceof Error ? error.message : String(error) }),
      ),
    async run(request, sink, signal, steering) {
      const { runTurn } = await import("./loop/turn.ts");
      return runTurn(options, { request, sink, signal, steering });
    },
  };
}
