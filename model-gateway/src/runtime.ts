/*
 * Builds the services that a gateway's calls share from one set of options, and answers small
 * questions about them: the time, a halt, the model for a purpose. `policy` and `sources` can be
 * replaced while the runtime lives, and `resolveRef` reads the policy afresh on each call.
 */
import { sleep } from "@quorvane-ai/kiv-util-values";
import type { CallMeta, ModelRef } from "./call.ts";
import { GatewayError } from "./errors.ts";
import { createEmit, type Emit } from "./events.ts";
import type { GatewayOptions } from "./options.ts";
import { entryOf, type GatewayPolicy } from "./policy.ts";
import type { ToolsetDigest } from "./prompt/step-facts.ts";
import { resolveModelRetry, type RetryPolicy } from "./sources/retry.ts";
import { Sources } from "./sources/sources.ts";
import { Meter } from "./spending/meter.ts";

export const TOOLSET_RUNS_KEPT = 256;

/** What all calls of one gateway share. */
export class GatewayRuntime {
  policy: GatewayPolicy;
  sources: Sources;
  readonly options: GatewayOptions;
  readonly emit: Emit;
  readonly meter: Meter;
  readonly retry: RetryPolicy;
  readonly sleep: (ms: number, signal?: AbortSignal) => Promise<void>;
  private readonly toolsetsByRun = new Map<string, Set<string>>();

  constructor(options: GatewayOptions) {
    this.options = options;
    this.policy = options.policy;
    // Cooldowns and notices already given live in this object, so a replacement starts without
    // them.
    this.sources = new Sources(options.providers);
    this.emit = createEmit(options);
    // The meter is handed `emit`, which therefore has to be set first.
    this.meter = new Meter(options, this.emit);
    this.retry = resolveModelRetry(options.retry);
    this.sleep = options.sleep ?? sleep;
  }

  nowMs(): number {
    return Date.parse(this.options.clock.now());
  }

  assertNotHalted(): void {
    if (this.options.halted?.()) throw new GatewayError("halted", "model calls halted", { by: "halt", scope: "model" });
  }

  resolveRef(meta: CallMeta, model?: ModelRef): ModelRef {
    // A model named by the call wins over the policy's entry for its purpose, and that over the
    // default.
    return model ?? entryOf(this.policy.by_purpose, meta.purpose) ?? this.policy.default;
  }

  emitToolsetOnce(meta: CallMeta, toolset: ToolsetDigest): void {
    // A lookup doesn't move a run in the map, so the first one to arrive is dropped when the 257th
    // comes, even if it is still active. If it returns, its toolsets are emitted again.
    const seen = this.toolsetsByRun.getOrInsertComputed(meta.run_id, () => new Set());
    const [earliest] = this.toolsetsByRun.keys();
    if (this.toolsetsByRun.size > TOOLSET_RUNS_KEPT && earliest !== undefined) this.toolsetsByRun.delete(earliest);
    if (seen.has(toolset.fp)) return;
    seen.add(toolset.fp);
    this.emit("model.toolset", meta, toolset);
  }
}
