import { realpathSync } from "node:fs";
import { fileURLToPath, pathToFileURL } from "node:url";

/** Whether the module is the program that the process was started with, for one that can also be imported. */
export function isEntry(
  argv1: string | undefined,
  moduleUrl: string,
  realpath: (path: string) => string = realpathSync,
  platform: NodeJS.Platform = process.platform,
): boolean {
  if (!argv1) return false;
  if (pathToFileURL(argv1).href === moduleUrl) return true;
  try {
    const [started, module] = [argv1, fileURLToPath(moduleUrl)].map((path) => {
      const real = realpath(path);
      return platform === "win32" ? real.toLowerCase() : real;
    });
    return started === module;
  } catch {
    // A file that isn't there was never started.
    return false;
  }
}
