/*
 * Changes how the local bash executor launches a command: the arguments built from the spec pass
 * through confinedLaunch, which wraps them for the sandbox, leaves them alone under full access,
 * or fails.
 */
import { LocalBashExecutor } from "@quorvane-ai/kiv-bash-local";
import type { SandboxMode } from "@quorvane-ai/kiv-sandbox-policy";
import type { Launch, ShellSpec } from "@quorvane-ai/kiv-shell";
import { confinedLaunch } from "./confined-launch.ts";

/** Runs commands with bash in the sandbox of their session. */
export class SandboxBashExecutor extends LocalBashExecutor {
  static override readonly inject = ["subprocess", "sandboxPolicy"];

  override get sandboxMode(): SandboxMode {
    return this.ctx.sandboxPolicy.defaultMode;
  }

  protected override prepare(spec: ShellSpec): Promise<Launch> {
    return confinedLaunch(this.ctx, spec, this.argv(spec));
  }
}
