/*
 * Picks the process inspector for a platform, and throws where there is none, so that the caller
 * learns of it at creation and not at the first question.
 */
import type { ProcessInspector } from "./inspector.ts";
import { LinuxProcessInspector } from "./linux-inspector.ts";
import { MacProcessInspector } from "./mac-inspector.ts";
import { WindowsProcessInspector } from "./windows-inspector.ts";

export function createProcessInspector(platform = process.platform): ProcessInspector {
  if (platform === "linux") return new LinuxProcessInspector();
  if (platform === "darwin") return new MacProcessInspector();
  if (platform === "win32") return new WindowsProcessInspector();
  throw new Error(`subprocess-local: terminal inspection is unsupported on platform ${platform}`);
}
