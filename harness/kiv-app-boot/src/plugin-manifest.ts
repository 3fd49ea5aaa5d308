import { realpathSync, statSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, isAbsolute } from "node:path";
import { fileURLToPath } from "node:url";
import type { Context } from "@quorvane-ai/trellon";
import { barePackageName } from "./package-name.ts";
import { packageDirectory, readPackage } from "./installed-packages.ts";

export type PackageManifest = Readonly<Record<string, unknown>>;

/** The manifest of the package that a row's module belongs to, as seen from `parentUrl`. */
export function manifestOf(ctx: Pick<Context, "get">, name: string, parentUrl: string): PackageManifest | undefined {
  if (name.startsWith("trellon:")) return undefined;
  const specifier = name.startsWith("#") ? importTarget(ctx, name, parentUrl) : name;
  const bareName = barePackageName(specifier);
  if (bareName !== undefined) {
    const packages = ctx.get("pluginPackages");
    if (packages) return packages.packageOf(specifier, parentUrl)?.manifest;
    const dir = packageDirectory(bareName, fileURLToPath(new URL(".", parentUrl)));
    return dir === undefined ? undefined : readPackage(dir, bareName)?.manifest;
  }
  if (!isAbsolute(specifier) && !/^(?:\.|file:)/.test(specifier)) return undefined;
  return manifestAbove(isAbsolute(specifier) ? specifier : fileURLToPath(new URL(specifier, parentUrl)));
}

/** The file that a specifier leads to. */
export function resolvePluginResource(specifier: string, parentUrl: string): string {
  return createRequire(parentUrl).resolve(specifier);
}

/** A row's module is imported, and a package may map a name for imports alone. */
function importTarget(ctx: Pick<Context, "get">, name: string, parentUrl: string): string {
  return ctx.get("loader")?.resolveFrom(name, parentUrl) ?? resolvePluginResource(name, parentUrl);
}

function manifestAbove(file: string): PackageManifest | undefined {
  let directory: string;
  try {
    if (statSync(file).isDirectory()) return undefined;
    directory = dirname(realpathSync(file));
  } catch (error) {
    if (["ENOENT", "ENOTDIR"].includes(String((error as NodeJS.ErrnoException).code))) return undefined;
    throw error;
  }
  for (; ; directory = dirname(directory)) {
    const found = readPackage(directory, "");
    if (found || dirname(directory) === directory) return found?.manifest;
  }
}

/** Refuses a file that lies outside of the named package, also when only a link leads out of it. */
export function assertPackageOwned(file: string, name: string): void {
  for (let directory = dirname(realpathSync(file)); ; directory = dirname(directory)) {
    if (readPackage(directory, "")?.name === name) return;
    if (dirname(directory) === directory) throw new Error(`${file}: icon must remain inside its package directory`);
  }
}
