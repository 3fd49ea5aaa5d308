import { readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { parse, YAMLError } from "yaml";
import { RoleSchemaError } from "../role-error.ts";
import type { RoleDefinition } from "./role-definition.ts";
import { roleFromDocument } from "./role-from-document.ts";

/** Whoever holds it owns the brand. */
export const OWNER_ROLE_ID = "common.owner";
/** What every member of a brand holds. */
export const MEMBER_ROLE_ID = "common.member";

const BUNDLED_ROLES_DIRECTORY = join(import.meta.dirname, "../../bundled/roles");

const cache = new Map<string, { mtimeMs: number; size: number; value: unknown }>();

/** The packaged roles, by domain and file name. One bad file fails them all. */
export function loadBundledRoles(directory = BUNDLED_ROLES_DIRECTORY): RoleDefinition[] {
  return roleFilesIn(directory).map((file) =>
    cachedBundled<RoleDefinition>(file, () => ({ ...roleFromDocument(readYaml(file), file), source: "bundled" })),
  );
}

function roleFilesIn(directory: string): string[] {
  const domains = readdirSync(directory, { withFileTypes: true }).filter((entry) => entry.isDirectory());
  return domains
    .map(({ name }) => name)
    .sort()
    .flatMap((domain) =>
      readdirSync(join(directory, domain))
        .filter((name) => name.endsWith(".yml"))
        .sort()
        .map((name) => join(directory, domain, name)),
    );
}

function readYaml(file: string): unknown {
  try {
    return parse(readFileSync(file, "utf8"));
  } catch (error) {
    throw error instanceof YAMLError ? new RoleSchemaError(file, "", error.message) : error;
  }
}

/** Loads a file again only when it has changed. Every caller gets a copy of its own. */
function cachedBundled<Value>(file: string, load: () => Value): Value {
  const stats = statSync(file, { throwIfNoEntry: false });
  if (!stats) return load();
  const { mtimeMs, size } = stats;
  const known = cache.get(file);
  if (known?.mtimeMs === mtimeMs && known.size === size) return structuredClone(known.value) as Value;
  const value = load();
  cache.set(file, { mtimeMs, size, value: structuredClone(value) });
  return value;
}
