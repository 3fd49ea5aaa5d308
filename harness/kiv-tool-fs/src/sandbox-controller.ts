import type { FsDeleteResult, FsEditResult, FsObservation, FsTarget, FsWriteResult } from "@quorvane-ai/kiv-fs";
import type { SandboxPolicy } from "@quorvane-ai/kiv-sandbox-policy";
import type { ToolExecution } from "@quorvane-ai/kiv-tools";
import type { Context } from "@quorvane-ai/trellon";
import { MutationPolicy } from "./mutation-policy.ts";
import { withRemedy } from "./remedy.ts";
import { announceObservation } from "./tool-targets.ts";

/** Has the tools change files under the sandbox policy of each call, and says what to do when a change is refused. */
export class FsSandboxController {
  private readonly ctx: Context;
  private readonly policies: MutationPolicy;

  constructor(ctx: Context) {
    this.ctx = ctx;
    this.policies = new MutationPolicy(ctx, "tool-fs");
  }

  /** Nothing when the file system doesn't confine. */
  policyOf(execution: ToolExecution): SandboxPolicy | undefined {
    return this.policies.resolve(execution);
  }

  /** Fails as a change would that the sandbox or `precondition` refuses, and changes nothing. */
  async check(target: FsTarget, execution: ToolExecution, precondition: () => Promise<unknown>): Promise<void> {
    const policy = this.policyOf(execution);
    try {
      await this.ctx.fs.assertMutable(target, policy);
      await precondition();
    } catch (error) {
      throw await withRemedy(this.ctx.fs, error, target, policy, execution.signal);
    }
  }

  /** Makes one change. Afterwards the agent knows the file as it is then, and may change it again. */
  async change<Result extends FsWriteResult | FsEditResult | FsDeleteResult>(
    target: FsTarget,
    execution: ToolExecution,
    operation: (policy: SandboxPolicy | undefined) => Promise<Result>,
  ): Promise<Result> {
    const policy = this.policyOf(execution);
    try {
      const result = await operation(policy);
      const observation: FsObservation =
        "version" in result ? { kind: "present", version: result.version } : { kind: "absent" };
      announceObservation(this.ctx, target, observation, execution);
      return result;
    } catch (error) {
      throw await withRemedy(this.ctx.fs, error, target, policy, execution.signal);
    }
  }
}
