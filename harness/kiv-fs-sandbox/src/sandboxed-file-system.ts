import { FsError, type FsTarget } from "@quorvane-ai/kiv-fs";
import { LocalFileSystem } from "@quorvane-ai/kiv-fs-local";
import {
  isPathUnder,
  type SandboxMode,
  type SandboxPolicy,
  type SandboxPolicyService,
  writableRootsOf,
} from "@quorvane-ai/kiv-sandbox-policy";
import type { Resolved } from "@quorvane-ai/plaxen";
import type { Context } from "@quorvane-ai/trellon";

/** The machine's files, changed only where the sandbox policy of the caller allows it. Everything can be read. */
export class SandboxedFileSystem extends LocalFileSystem {
  static readonly inject = ["sandboxPolicy"];

  private readonly policies: SandboxPolicyService;

  constructor(ctx: Context, config: Resolved<typeof LocalFileSystem.Config>) {
    super(ctx, config);
    this.policies = ctx.sandboxPolicy;
  }

  /** The mode of callers that name no policy. */
  get sandboxMode(): SandboxMode {
    return this.policies.defaultMode;
  }

  override async assertMutable(target: FsTarget, policy: SandboxPolicy = this.policies.resolve()): Promise<void> {
    if (policy.mode === "danger-full-access" || (await this.isWritable(target, policy)))
      return super.assertMutable(target);
    throw new FsError(
      `cannot change "${target.displayPath}": the sandbox mode "${policy.mode}" does not allow it`,
      "FS_SANDBOX_DENIED",
    );
  }

  /** Follows the links again: since the target was resolved, a directory on the way may have become one. */
  private async isWritable(target: FsTarget, policy: SandboxPolicy): Promise<boolean> {
    const { targetKey } = await this.resolve(target.targetKey);
    for (const root of writableRootsOf(policy)) if (await isPathUnder(targetKey, root)) return true;
    return false;
  }
}
