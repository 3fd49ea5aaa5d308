/*
 * Finds the packaged YAML documents and reads them, with a cache for what callers make of them.
 * Listings are sorted by name, so their order doesn't depend on the file system. The cache belongs
 * to this module and lasts as long as the process.
 */
import { readdirSync, readFileSync, statSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import type * as Yaml from "yaml";
import { RoleSchemaError } from "../role-error.ts";

export const BUNDLED_ROLES_DIRECTORY = join(import.meta.dirname, "../../bundled/roles");
export const BUNDLED_POSITIONS_DIRECTORY = join(import.meta.dirname, "../../bundled/positions");

const require = createRequire(import.meta.url);
const cache = new Map<string, { mtimeMs: number; size: number; value: unknown }>();

/** By domain and file name. */
export function roleFilesIn(directory: string): string[] {
  const domains = readdirSync(directory, { withFileTypes: true }).filter((entry) => entry.isDirectory());
  return domains
    .map(({ name }) => name)
    .sort()
    .flatMap((domain) => documentsIn(join(directory, domain)));
}

export function documentsIn(directory: string): string[] {
  return readdirSync(directory)
    .filter((name) => name.endsWith(".yml"))
    .sort()
    .map((name) => join(directory, name));
}

export function readYaml(file: string): unknown {
  // The parser loads with the first document: most starts read none.
  const { parse, YAMLError } = require("yaml") as typeof Yaml;
  try {
    return parse(readFileSync(file, "utf8"));
  } catch (error) {
    // Only the parser's errors become schema errors; a failed read keeps its own error.
    throw error instanceof YAMLError ? new RoleSchemaError(file, "", error.message) : error;
  }
}

/** Loads a file again only when it has changed. Every caller gets a copy of its own. */
export function cachedBundled<Value>(file: string, load: () => Value): Value {
  const stats = statSync(file, { throwIfNoEntry: false });
  if (!stats) return load();
  const { mtimeMs, size } = stats;
  const known = cache.get(file);
  // The key is the path alone, so all callers for one file have to load the same kind of value.
  if (known?.mtimeMs === mtimeMs && known.size === size) return structuredClone(known.value) as Value;
  const value = load();
  // Stored as a clone, because the caller keeps the original and may change or freeze it.
  cache.set(file, { mtimeMs, size, value: structuredClone(value) });
  return value;
}
