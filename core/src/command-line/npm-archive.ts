import { existsSync } from "node:fs";
import { mkdir, rename, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { HarnessError } from "@quorvane-ai/kiv-error";

/** npm can't be had. */
export class NpmRuntimeError extends HarnessError {
  declare readonly code: "bad_archive" | "disk" | "network";
}

/** Where npm's command script lies in an installed copy of its archive. */
export const NPM_SCRIPT = join("package", "bin", "npm-cli.js");

/** Puts npm's archive in place of whatever is at `finalDir`. That stays until the new copy is complete. */
export async function installNpmTgz(bytes: Uint8Array, finalDir: string): Promise<void> {
  const staging = `${finalDir}.part-${process.pid}-${Date.now().toString(36)}`;
  try {
    await mkdir(staging, { recursive: true });
    await unpack(bytes, staging);
    if (!existsSync(join(staging, NPM_SCRIPT))) {
      throw new NpmRuntimeError("下载的 npm 包里没有 npm-cli.js", "bad_archive");
    }
    await rm(finalDir, { recursive: true, force: true });
    await rename(staging, finalDir);
  } catch (cause) {
    await rm(staging, { recursive: true, force: true }).catch(() => undefined);
    if (cause instanceof NpmRuntimeError) throw cause;
    throw new NpmRuntimeError(`npm 解不到 ${finalDir}`, "disk", { cause });
  }
}

/** The entry's path below the directory that it is unpacked into. Nothing when it would lead out of it. */
export function safeEntryPath(name: string): string | undefined {
  const path = name.replaceAll("\\", "/").replace(/^\.\//, "");
  if (path === "" || path.startsWith("/") || /^[a-z]:/i.test(path)) return undefined;
  const segments = path.split("/").filter((segment) => segment !== "" && segment !== ".");
  return segments.includes("..") ? undefined : segments.join("/");
}

async function unpack(bytes: Uint8Array, directory: string): Promise<void> {
  const { entries } = await import("tar");
  for await (const entry of entries(bytes)) {
    const path = safeEntryPath(entry.path);
    // A link could lead later entries out of the directory.
    if (path === undefined || (entry.type !== "File" && entry.type !== "Directory")) {
      throw new NpmRuntimeError(`npm 包里有不该有的条目：${entry.path}`, "bad_archive");
    }
    const target = join(directory, path);
    await mkdir(entry.type === "File" ? dirname(target) : target, { recursive: true });
    if (entry.type === "File") await writeFile(target, await entry.bytes(), { mode: (entry.mode ?? 0o644) & 0o755 });
  }
}
