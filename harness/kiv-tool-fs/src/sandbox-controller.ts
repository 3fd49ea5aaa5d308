import {
  type FsDeleteResult,
  type FsEditResult,
  FsError,
  type FsObservation,
  type FsTarget,
  type FsWriteResult,
} from "@quorvane-ai/kiv-fs";
import { sandboxDenialMarker, type SandboxPolicy, type SandboxPolicyService } from "@quorvane-ai/kiv-sandbox-policy";
import type { ToolExecution } from "@quorvane-ai/kiv-tools";
import type { Context } from "@quorvane-ai/trellon";
import { announceObservation } from "./tool-targets.ts";

/** Has the tools change files under the sandbox policy of each call, and says what to do when a change is refused. */
export class FsSandboxController {
  private readonly ctx: Context;
  private readonly policies: SandboxPolicyService | undefined;

  constructor(ctx: Context) {
    this.ctx = ctx;
    if (ctx.fs.sandboxMode === undefined) return;
    this.policies = ctx.get("sandboxPolicy");
    if (!this.policies) throw new Error("tool-fs: the mounted filesystem confines but ctx.sandboxPolicy is missing");
  }

  /** Nothing when the file system doesn't confine. */
  policyOf({ agent, sandboxMode }: ToolExecution): SandboxPolicy | undefined {
    return this.policies?.resolve({ session: agent?.session, mode: sandboxMode });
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
      throw withRemedy(error, target, policy);
    }
  }
}

/** The same failure, with what the model has to do about it. */
export function withRemedy(error: unknown, { displayPath }: FsTarget, policy: SandboxPolicy | undefined): unknown {
  if (!(error instanceof FsError)) return error;
  const { code, message } = error;
  const reworded = (text: string): FsError => new FsError(text, code, { cause: error });
  if (code === "FS_NOT_OBSERVED") {
    return reworded(`cannot modify "${displayPath}": file has not been read — read the file, then retry`);
  }
  if (code === "FS_STALE_VERSION") return reworded(`${message} — re-read the file, then retry`);
  return code === "FS_SANDBOX_DENIED" && policy ? reworded(sandboxDenialMarker(policy.mode)) : error;
}
