import { ShellExecutor, type ShellSpec } from "@quorvane-ai/kiv-shell";
import { PLAIN_OUTPUT } from "./plain-output.ts";
import { pwshProgram } from "./pwsh-paths.ts";

/** Otherwise Windows PowerShell writes in the console's old character set. */
const WRITE_UTF8 = "[Console]::OutputEncoding = [Text.UTF8Encoding]::new($false); ";

/** Runs commands with PowerShell, free to do whatever the harness may. */
export class PwshLocalExecutor extends ShellExecutor {
  override readonly language = "pwsh";
  protected override readonly fixedEnv = PLAIN_OUTPUT;
  private program: string | undefined;

  override argv({ command }: ShellSpec): string[] {
    this.program ??= pwshProgram();
    return [this.program, "-NoLogo", "-NoProfile", "-NonInteractive", "-Command", WRITE_UTF8 + command];
  }
}
