import { readFileSync } from "node:fs";
import { join } from "node:path";
import { createLazyRequire } from "@quorvane-ai/kiv-lazy-require";
import type * as Semver from "semver";

/** Only plugins from outside need it. */
const semver = createLazyRequire<typeof Semver>("semver", import.meta.url);

let runningVersion: string | undefined;

/** All packages of the harness are released under one version. */
export function getKivRuntimeVersion(): string {
  runningVersion ??= (
    JSON.parse(readFileSync(join(import.meta.dirname, "../package.json"), "utf8")) as { version: string }
  ).version;
  return runningVersion;
}

/** Refuses what is no version of a harness: it would meet no range, and every plugin would be blamed for that. */
export function runtimeVersionOf(version: string): string {
  if (version === getKivRuntimeVersion() || isExactVersion(version)) return version;
  throw new TypeError(`the harness runtime version must be an exact version, not ${JSON.stringify(version)}`);
}

export function isExactVersion(version: string): boolean {
  return semver().valid(version) === version;
}

export function satisfies(runtimeVersion: string, range: string): boolean {
  // A pre-release of the harness runs what its release will run.
  return semver().satisfies(runtimeVersion, range, { includePrerelease: true });
}
