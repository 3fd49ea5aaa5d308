/*
 * Checks one manifest entry at a time: its shape, then its publisher and signature, then its
 * version texts. ModuleRegistry chains the checks with ??, so a later one runs only when those
 * before it returned undefined. They report problems as text instead of throwing, which lets one
 * bad module be refused while the others load.
 */
import { hash } from "node:crypto";
import { readFileSync } from "node:fs";
import { resolve } from "node:path";
import { messageOf } from "@quorvane-ai/kiv-error";
import { createLazyRequire } from "@quorvane-ai/kiv-lazy-require";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type * as Semver from "semver";
import { type ModuleEntry } from "./module-manifest.ts";

/** Some fifty files, which a start without modules has no use for. */
export const semver = createLazyRequire<typeof Semver>("semver", import.meta.url);

// Each check gives the first problem it finds, in words, or nothing.

export interface TrustRules {
  publishers: readonly string[];
  requireSignature: boolean;
  /** What the paths of entry files are relative to. */
  directory: string;
}

export function checkShape(module: ModuleEntry): string | undefined {
  // Has to come first: the other checks destructure the module, which would throw on null.
  if (!isRecord(module)) return "a module must be a mapping";
  if (!isText(module.id)) return "a module needs an id";
  if (!isText(module.entry)) return "a module needs the path of its entry file";
  return undefined;
}

export function checkTrust(
  { publisher, signature, entry }: ModuleEntry,
  { publishers, requireSignature, directory }: TrustRules,
): string | undefined {
  if (!isText(publisher) || !publishers.includes(publisher)) {
    return `publisher ${jsonOf(publisher)} is not in the allowed sources (${publishers.join(", ")})`;
  }
  // A missing signature is a problem only under requireSignature. One that is present is checked
  // in either case.
  if (signature === undefined || signature === null) {
    return requireSignature ? "module is unsigned; a sha256 signature is required" : undefined;
  }
  // Accepts hex digits in either case and lowers them, since the digest computed below is in lower
  // case.
  const expected = isText(signature) ? /^sha256:([\da-f]{64})$/i.exec(signature)?.[1]?.toLowerCase() : undefined;
  if (expected === undefined) return `signature must be "sha256:<64 hex>", got ${jsonOf(signature)}`;
  const path = String(entry);
  let actual: string;
  try {
    actual = hash("sha256", readFileSync(resolve(directory, path)));
  } catch (error) {
    // An entry file that can't be read refuses this module and does not end the whole load.
    return `cannot hash entry ${path}: ${messageOf(error)}`;
  }
  return actual === expected
    ? undefined
    : `signature mismatch for ${path}: manifest says ${expected}, file hashes to ${actual}`;
}

export function checkVersions({ provides, requires }: ModuleEntry): string | undefined {
  for (const [contract, version] of contractsOf(provides)) {
    // "1.2.3" passes here, but "^1.2.0" does not: it is a range, which only requires may hold.
    if (!isText(version) || semver().valid(version) === null) {
      return `provides.${contract} must be an exact semver version, got ${jsonOf(version)}`;
    }
  }
  for (const [contract, range] of contractsOf(requires)) {
    if (!isText(range) || semver().validRange(range) === null) {
      return `requires.${contract} must be a semver range, got ${jsonOf(range)}`;
    }
  }
  return undefined;
}

export function contractsOf(declarations: unknown): [contract: string, version: unknown][] {
  // A module without the section declares no contracts, so the loops over it do nothing.
  return Object.entries(declarations ?? {});
}

function isText(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

function jsonOf(value: unknown): string {
  // JSON.stringify gives undefined for undefined; the fallback makes a missing value show as null
  // in the message.
  return JSON.stringify(value ?? null);
}
