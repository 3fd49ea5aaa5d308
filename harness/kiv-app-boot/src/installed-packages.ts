import { existsSync, lstatSync, readdirSync, readFileSync, realpathSync } from "node:fs";
import { dirname, join } from "node:path";
import { isPlainRecord } from "@quorvane-ai/trellon-volatile";
import { parseJsonFile } from "./json-file.ts";
import { INSTALLED_PACKAGES_DIR, MANIFEST_FILENAME } from "./profile-files.ts";

export interface PackageRecord {
  readonly name: string;
  readonly version: string | undefined;
  readonly dir: string;
  readonly manifestPath: string;
  readonly manifest: Readonly<Record<string, unknown>>;
}

/** The package in a directory; nothing when the directory has no manifest. A bad manifest fails. */
export function readPackage(dir: string, fallbackName: string): PackageRecord | undefined {
  const manifestPath = join(dir, MANIFEST_FILENAME);
  if (!existsSync(manifestPath)) return undefined;
  const content = parseJsonFile(readFileSync(manifestPath, "utf8"), manifestPath);
  const manifest = isPlainRecord(content) ? content : {};
  return {
    name: typeof manifest["name"] === "string" ? manifest["name"] : fallbackName,
    version: typeof manifest["version"] === "string" ? manifest["version"] : undefined,
    dir,
    manifestPath,
    manifest,
  };
}

/** Names and install specs of the packages that a manifest depends on. */
export function dependenciesOf(
  manifest: Readonly<Record<string, unknown>>,
  member = "dependencies",
): Record<string, unknown> {
  const dependencies = manifest[member];
  return isPlainRecord(dependencies) ? dependencies : {};
}

/** Where the module loader finds a package for the modules of a directory. */
export function packageDirectory(name: string, directory: string): string | undefined {
  return packageSearchDirectories(directory)
    .map((searched) => join(searched, name))
    .find((candidate) => existsSync(join(candidate, MANIFEST_FILENAME)));
}

/** Where the module loader looks for the packages of a directory's modules, the nearest place first. */
export function packageSearchDirectories(directory: string): string[] {
  const above = dirname(directory) === directory ? [] : packageSearchDirectories(dirname(directory));
  return [join(directory, INSTALLED_PACKAGES_DIR), ...above];
}

/** The symbolic links that stand for packages, those inside of scopes included. */
export function packageLinks(packagesDir: string): string[] {
  if (!existsSync(packagesDir)) return [];
  return readdirSync(packagesDir).flatMap((name) => {
    const path = join(packagesDir, name);
    const stats = lstatSync(path);
    if (stats.isSymbolicLink()) return [path];
    if (!name.startsWith("@") || !stats.isDirectory()) return [];
    const members = readdirSync(path, { withFileTypes: true });
    return members.filter((member) => member.isSymbolicLink()).map((member) => join(path, member.name));
  });
}

/** The path without links; nothing when it leads nowhere. */
export function canonical(path: string): string | undefined {
  try {
    return realpathSync(path);
  } catch {
    return undefined;
  }
}
