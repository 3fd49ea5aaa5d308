import { existsSync, readFileSync } from "node:fs";
import { posix, win32 } from "node:path";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { CliTool } from "./tools.ts";

/** How a tool is started: `prefix` stands before every command's own arguments. */
export interface CliInvocation {
  command: string;
  prefix: readonly string[];
}

export interface ToolInvocation extends CliInvocation {
  /** "app": the copy that this server installed. "system": whatever the person has on their PATH. */
  source: "app" | "system";
}

type Package = Pick<CliTool, "id" | "bin" | "npm">;

/** Where npm puts the private copy. */
export function installDirOf(
  toolsDir: string,
  { id }: Pick<CliTool, "id">,
  platform: NodeJS.Platform = process.platform,
): string {
  return pathsOf(platform).join(toolsDir, id);
}

/** The entry script of the private copy, if there is a whole one. */
export function privateCliEntry(
  toolsDir: string,
  tool: Package,
  exists: (path: string) => boolean = existsSync,
  read: (path: string) => string = (path) => readFileSync(path, "utf8"),
  platform: NodeJS.Platform = process.platform,
): string | undefined {
  return cliEntryIn(installDirOf(toolsDir, tool, platform), tool, exists, read, platform);
}

/** The same for a copy that lies somewhere else, such as one that isn't in place yet. */
export function cliEntryIn(
  installDir: string,
  { bin, npm }: Package,
  exists: (path: string) => boolean = existsSync,
  read: (path: string) => string = (path) => readFileSync(path, "utf8"),
  platform: NodeJS.Platform = process.platform,
): string | undefined {
  const { join } = pathsOf(platform);
  const directory = join(installDir, "node_modules", ...npm.split("/"));
  const manifestPath = join(directory, "package.json");
  if (!exists(manifestPath)) return undefined;
  const named = binOf(read(manifestPath), bin);
  const entry = named && join(directory, named);
  return entry && exists(entry) ? entry : undefined;
}

export function cliInvocation(
  toolsDir: string | undefined,
  execPath: string,
  tool: Package,
  ...look: [exists?: (path: string) => boolean, read?: (path: string) => string, platform?: NodeJS.Platform]
): ToolInvocation {
  const entry = toolsDir === undefined ? undefined : privateCliEntry(toolsDir, tool, ...look);
  return entry === undefined
    ? { command: tool.bin, prefix: [], source: "system" }
    : { command: execPath, prefix: [entry], source: "app" };
}

function binOf(manifestText: string, command: string): string | undefined {
  let manifest: unknown;
  try {
    manifest = JSON.parse(manifestText);
  } catch {
    // An installation that was cut off: the tool counts as missing, and can be installed again.
    return undefined;
  }
  const bin = isRecord(manifest) ? manifest.bin : undefined;
  const entry = isRecord(bin) ? bin[command] : bin;
  return typeof entry === "string" && entry !== "" ? entry : undefined;
}

function pathsOf(platform: NodeJS.Platform): typeof posix {
  return platform === "win32" ? win32 : posix;
}
