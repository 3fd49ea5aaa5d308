import { join } from "node:path";

/** Where PowerShell may be: version 7 in its usual place, then any on the path, then the one that comes with Windows. */
export function candidatePwshPaths(
  env: Readonly<Record<string, string | undefined>> = process.env,
  joinPath: typeof join = join,
): string[] {
  const { ProgramFiles = "C:\\Program Files", SystemRoot = "C:\\Windows", PATH = "" } = env;
  const directories = PATH.split(";").map((entry) => entry.trim().replace(/^"/, "").replace(/"$/, ""));
  return [
    joinPath(ProgramFiles, "PowerShell", "7", "pwsh.exe"),
    ...directories.filter((directory) => directory !== "").map((directory) => joinPath(directory, "pwsh.exe")),
    joinPath(SystemRoot, "System32", "WindowsPowerShell", "v1.0", "powershell.exe"),
  ];
}
