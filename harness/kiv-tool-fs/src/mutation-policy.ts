import { FsError } from "@quorvane-ai/kiv-fs";
import { sandboxDenialMarker, type SandboxPolicy, type SandboxPolicyService } from "@quorvane-ai/kiv-sandbox-policy";
import type { ToolExecution } from "@quorvane-ai/kiv-tools";
import type { Context } from "@quorvane-ai/trellon";

/** The sandbox policy under which a tool changes files. */
export class MutationPolicy {
  private readonly policies: SandboxPolicyService | undefined;

  /** `plugin` begins the message of a failure. */
  constructor(ctx: Context, plugin: string) {
    if (ctx.fs.sandboxMode === undefined) return;
    this.policies = ctx.get("sandboxPolicy");
    if (!this.policies) throw new Error(`${plugin}: the mounted filesystem confines but ctx.sandboxPolicy is missing`);
  }

  /** Nothing when the file system doesn't confine. */
  resolve({ agent, sandboxMode }: ToolExecution): SandboxPolicy | undefined {
    return this.policies?.resolve({ session: agent?.session, mode: sandboxMode });
  }

  /** A refusal by the sandbox as the model is to read it. Every other failure stays as it is. */
  static mapError(error: unknown, policy: SandboxPolicy | undefined): unknown {
    if (!(error instanceof FsError) || error.code !== "FS_SANDBOX_DENIED" || !policy) return error;
    return new FsError(sandboxDenialMarker(policy.mode), error.code, { cause: error });
  }
}
