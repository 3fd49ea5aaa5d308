import { existsSync, readFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { isPlainRecord } from "@quorvane-ai/trellon-volatile";
import { barePackageName } from "./package-name.ts";
import { INSTALLED_PACKAGES_DIR, MANIFEST_FILENAME } from "./profile-files.ts";

/** The manifest of the package that a directory's modules belong to; nothing when there is none, or none that can be read. */
export function nearestManifest(directory: string): Record<string, unknown> | undefined {
  for (let current = directory; basename(current) !== INSTALLED_PACKAGES_DIR; current = dirname(current)) {
    const path = join(current, MANIFEST_FILENAME);
    if (existsSync(path)) return parsedRecord(path);
    if (dirname(current) === current) return undefined;
  }
  return undefined;
}

/** The request for another package that a "#" request stands for in a manifest's `imports`, if it is one. */
export function packageImportsTarget(
  manifest: Record<string, unknown>,
  request: string,
  conditions: readonly string[],
): string | undefined {
  const { imports } = manifest;
  if (!isPlainRecord(imports)) return undefined;
  const match = matchOf(Object.keys(imports), request);
  const target = match && targetOf(imports[match.key], conditions);
  const resolved = target?.replaceAll("*", match?.rest ?? "*");
  return resolved && barePackageName(resolved) ? resolved : undefined;
}

/** The key that names the request itself, else the pattern with the longest beginning. */
function matchOf(keys: string[], request: string): { key: string; rest?: string } | undefined {
  if (keys.includes(request) && !request.includes("*")) return { key: request };
  const patterns = keys
    .map((key) => ({ key, start: key.slice(0, key.indexOf("*")), end: key.slice(key.indexOf("*") + 1) }))
    .filter(({ key, start, end }) => {
      const isLongEnough = key.includes("*") && request.length >= key.length;
      return isLongEnough && request.startsWith(start) && request.endsWith(end);
    })
    .sort((a, b) => b.start.length - a.start.length || b.key.length - a.key.length);
  const [best] = patterns;
  return best && { key: best.key, rest: request.slice(best.start.length, request.length - best.end.length) };
}

/** The first target that the conditions allow. */
function targetOf(target: unknown, conditions: readonly string[]): string | undefined {
  if (typeof target === "string") return target;
  const options = Array.isArray(target)
    ? target
    : Object.entries(isPlainRecord(target) ? target : {})
        .filter(([condition]) => condition === "default" || conditions.includes(condition))
        .map(([, option]) => option);
  for (const option of options) {
    const found = targetOf(option, conditions);
    if (found !== undefined) return found;
  }
  return undefined;
}

function parsedRecord(path: string): Record<string, unknown> | undefined {
  try {
    const manifest: unknown = JSON.parse(readFileSync(path, "utf8"));
    return isPlainRecord(manifest) ? manifest : undefined;
  } catch {
    // A broken manifest is reported by whatever needs it; here it only can't tell anything.
    return undefined;
  }
}
