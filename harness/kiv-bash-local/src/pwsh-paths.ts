import { existsSync } from "node:fs";
import { win32 } from "node:path";

type Variables = Readonly<Record<string, string | undefined>>;

/** The program that runs PowerShell commands. Except on Windows, it is left to the PATH, as bash is. */
export function pwshProgram(
  platform: NodeJS.Platform = process.platform,
  env: Variables = process.env,
  exists: (path: string) => boolean = existsSync,
): string {
  if (platform !== "win32") return "pwsh";
  const program = candidatePwshPaths(env).find((path) => exists(path));
  if (program === undefined) throw new Error("pwsh-local: no PowerShell was found; install PowerShell 7");
  return program;
}

/** Where Windows may have PowerShell: version 7 in its usual place, then any on the path, then the system's own. */
export function candidatePwshPaths(env: Variables = process.env): string[] {
  const { ProgramFiles = "C:\\Program Files", SystemRoot = "C:\\Windows", PATH = "" } = env;
  const directories = PATH.split(";").map((entry) => entry.trim().replace(/^"/, "").replace(/"$/, ""));
  return [
    win32.join(ProgramFiles, "PowerShell", "7", "pwsh.exe"),
    ...directories.filter((directory) => directory !== "").map((directory) => win32.join(directory, "pwsh.exe")),
    win32.join(SystemRoot, "System32", "WindowsPowerShell", "v1.0", "powershell.exe"),
  ];
}
