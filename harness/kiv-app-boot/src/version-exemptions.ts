/*
 * Stores, in one JSON file of a profile directory, which package versions may run on which harness
 * versions despite a mismatch. The reader gives back the whole record or throws, so callers don't
 * see a half-valid one. The writer checks its arguments first, then reads, changes and replaces
 * the file under a lock on its path, so that grants made at once don't lose each other.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { withFileLock, writeFileAtomic } from "@quorvane-ai/kiv-util-fs";
import { isPlainRecord } from "@quorvane-ai/trellon-volatile";
import { BIN_NAME, BootError } from "./boot-error.ts";
import { PROFILE_COMPATIBILITY_FILENAME } from "./profile-files.ts";
import { parseJsonFile } from "./json-file.ts";
import { isExactVersion } from "./versions.ts";

const PACKAGE_NAME = /^(?:@[a-z0-9~-][a-z0-9._~-]*\/)?[a-z0-9~-][a-z0-9._~-]*$/;

/** By "name@version", the harness versions on which a person accepted the risk of running exactly that package. */
export type VersionExemptions = Readonly<Record<string, readonly string[]>>;

/**
 * No file means no exemptions, but a file of another shape is an error: taking it as empty would
 * let the next write discard what it holds.
 */
export function readProfileVersionExemptions(dir: string): VersionExemptions {
  const path = join(dir, PROFILE_COMPATIBILITY_FILENAME);
  if (!existsSync(path)) return {};
  const content = parseJsonFile(readFileSync(path, "utf8"), path);
  const exemptions = isPlainRecord(content) ? content["versionExemptions"] : undefined;
  if (isPlainRecord(exemptions) && Object.values(exemptions).every(isTextList)) return exemptions as VersionExemptions;
  throw new BootError(
    BIN_NAME,
    `${path} must hold lists of harness versions under "versionExemptions"`,
    "INVALID_COMPATIBILITY",
  );
}

/** Grants or revokes one exemption. `acceptRisk` says that the person accepts possible crashes and loss of data. */
export async function setProfileVersionExemption(
  dir: string,
  packageVersion: string,
  runtimeVersion: string,
  enabled: boolean,
  acceptRisk: boolean,
): Promise<void> {
  validatePluginVersionExemption(packageVersion, runtimeVersion);
  if (enabled && !acceptRisk) {
    throw new TypeError(`an exemption for ${packageVersion} needs the acceptance of possible crashes and data loss`);
  }
  const path = join(dir, PROFILE_COMPATIBILITY_FILENAME);
  await withFileLock(path, async () => {
    // Read inside the lock, or a change made while waiting for it would be overwritten.
    const { [packageVersion]: versions = [], ...others } = readProfileVersionExemptions(dir);
    // Taking the version out first keeps a repeated grant from listing it twice.
    const rest = versions.filter((version) => version !== runtimeVersion);
    const next = enabled ? [...rest, runtimeVersion] : rest;
    // Revoking the last version removes the package's key as well, so no empty lists pile up.
    const versionExemptions = next.length === 0 ? others : { ...others, [packageVersion]: next };
    await writeFileAtomic(path, `${JSON.stringify({ versionExemptions }, undefined, 2)}\n`, { mode: 0o600 });
  });
}

export function validatePluginVersionExemption(packageVersion: string, runtimeVersion: string): void {
  const at = packageVersion.lastIndexOf("@");
  const isValid =
    at > 0 && PACKAGE_NAME.test(packageVersion.slice(0, at)) && isExactVersion(packageVersion.slice(at + 1));
  if (isValid && isExactVersion(runtimeVersion)) return;
  throw new TypeError("version exemptions require an exact package name@version and an exact harness runtime version");
}

function isTextList(value: unknown): boolean {
  return Array.isArray(value) && value.every((item) => typeof item === "string");
}
