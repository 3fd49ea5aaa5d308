import type { TerminalEnvironment } from "@quorvane-ai/kiv-subprocess";
import { userInfo } from "node:os";

/** Reads the harness's own environment: the shell is the person's, and not one that was made up for a child. */
export function terminalEnvironment(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): TerminalEnvironment {
  const windows = platform === "win32";
  const defaultShell = windows ? env["ComSpec"] : env["SHELL"] || loginShell();
  return { platform: windows ? "windows" : "posix", ...(defaultShell && { defaultShell }) };
}

/** The user database knows no user for some ids, as in containers. */
function loginShell(): string | null {
  try {
    return userInfo().shell;
  } catch {
    return null;
  }
}
