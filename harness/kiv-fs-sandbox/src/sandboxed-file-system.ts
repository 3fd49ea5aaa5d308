import { FsError, type FsTarget } from "@quorvane-ai/kiv-fs";
import { LocalFileSystem, realTarget } from "@quorvane-ai/kiv-fs-local";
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
    if (policy.mode === "danger-full-access" || (await isWritable(target, policy))) return super.assertMutable(target);
    throw new FsError(
      `cannot change "${target.displayPath}": the sandbox mode "${policy.mode}" does not allow it`,
      "FS_SANDBOX_DENIED",
    );
  }
}

/** Follows the links again: since the target was resolved, a directory on the way may have become one. */
async function isWritable({ targetKey }: FsTarget, policy: SandboxPolicy): Promise<boolean> {
  const path = await realTarget(targetKey);
  for (const root of writableRootsOf(policy)) if (await isPathUnder(path, root)) return true;
  return false;
}
