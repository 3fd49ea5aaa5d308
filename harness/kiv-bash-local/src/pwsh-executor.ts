import { ShellExecutor, type ShellSpec } from "@quorvane-ai/kiv-shell";
import { existsSync } from "node:fs";
import { PLAIN_OUTPUT } from "./plain-output.ts";
import { candidatePwshPaths } from "./pwsh-paths.ts";

/** Otherwise Windows PowerShell writes in the console's old character set. */
const WRITE_UTF8 = "[Console]::OutputEncoding = [Text.UTF8Encoding]::new($false); ";

/** Runs commands with PowerShell, free to do whatever the harness may. */
export class PwshLocalExecutor extends ShellExecutor {
  override readonly language = "pwsh";
  protected override readonly fixedEnv = PLAIN_OUTPUT;
  private program: string | undefined;

  override argv({ command }: ShellSpec): string[] {
    this.program ??= candidatePwshPaths().find((path) => existsSync(path));
    if (this.program === undefined) throw new Error("pwsh-local: no PowerShell was found; install PowerShell 7");
    return [this.program, "-NoLogo", "-NoProfile", "-NonInteractive", "-Command", WRITE_UTF8 + command];
  }
}
