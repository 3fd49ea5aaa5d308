import { ShellExecutor, type ShellSpec } from "@quorvane-ai/kiv-shell";
import { PLAIN_OUTPUT } from "./plain-output.ts";

/** Runs commands with bash, free to do whatever the harness may. */
export class LocalBashExecutor extends ShellExecutor {
  override readonly language = "bash";
  protected override readonly fixedEnv = PLAIN_OUTPUT;

  override argv({ command }: ShellSpec): string[] {
    return ["bash", "-c", command];
  }
}
