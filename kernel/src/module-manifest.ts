import { readFileSync } from "node:fs";
import { messageOf } from "@quorvane-ai/kiv-error";
import { createLazyRequire } from "@quorvane-ai/kiv-lazy-require";
import type * as Yaml from "yaml";
import { invalidInput } from "./kernel-error.ts";

const yaml = createLazyRequire<typeof Yaml>("yaml", import.meta.url);

/** An add-on module as a manifest lists it. What its members hold is checked later, one module at a time. */
export interface ModuleEntry {
  id?: unknown;
  /** The path of its entry file. */
  entry?: unknown;
  publisher?: unknown;
  signature?: unknown;
  /** The exact version that it provides of each contract. */
  provides?: unknown;
  /** The range of versions that it needs of each contract. */
  requires?: unknown;
}

export function readManifest(path: string): ModuleEntry[] {
  const content = contentOf(path);
  const entries = Array.isArray(content) ? content : (content as { modules?: unknown } | null)?.modules;
  if (Array.isArray(entries)) return entries as ModuleEntry[];
  throw invalidInput(`module manifest ${path} must be a list, or a mapping with a "modules" list`);
}

function contentOf(path: string): unknown {
  try {
    return yaml().parse(readFileSync(path, "utf8"));
  } catch (error) {
    throw invalidInput(`cannot read module manifest ${path}: ${messageOf(error)}`, error);
  }
}
