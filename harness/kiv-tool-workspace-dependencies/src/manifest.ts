import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { HarnessError } from "@quorvane-ai/kiv-error";
import { isJsonObject, type JsonValue } from "@quorvane-ai/kiv-util-values";

/** What a runtime tree says of itself. Other members, such as a build number, are kept: they tell two trees apart. */
export interface RuntimeManifest {
  readonly platform: string;
  /** A dotted version. */
  readonly python: string;
  readonly pythonPackages: JsonValue;
  /** Present when the tree holds them. */
  readonly node?: JsonValue;
  readonly pnpm?: JsonValue;
}

export class PrimaryRuntimeError extends HarnessError {
  declare readonly code: "INVALID_RUNTIME";

  constructor(problem: string, options?: ErrorOptions) {
    super(`primary runtime: ${problem}`, "INVALID_RUNTIME", options);
  }
}

const PYTHON_VERSION = /^\d+\.\d+(?:\.|$)/;

export async function readManifest(tree: string): Promise<RuntimeManifest> {
  const path = join(tree, "runtime.json");
  const text = await readFile(path, "utf8");
  let manifest: unknown;
  try {
    manifest = JSON.parse(text);
  } catch (cause) {
    throw new PrimaryRuntimeError(`${path} is not JSON`, { cause });
  }
  if (isManifest(manifest)) return manifest;
  throw new PrimaryRuntimeError(`${path} must have platform, python (a version such as "3.12.1") and pythonPackages`);
}

function isManifest(value: unknown): value is RuntimeManifest {
  if (!isJsonObject(value)) return false;
  const { platform, python, pythonPackages } = value;
  return typeof platform === "string" && typeof python === "string" && PYTHON_VERSION.test(python) && !!pythonPackages;
}
