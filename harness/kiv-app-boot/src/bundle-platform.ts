/*
 * Checks a bundle's platform list against the host and throws unless the host fits. A bundle
 * without a list fits everywhere, while a malformed or empty list is a TypeError rather than a
 * refusal.
 */
import { release } from "node:os";

const PLATFORMS = ["aix", "android", "darwin", "freebsd", "linux", "openbsd", "sunos", "win32"];

/** What tells a Linux of its own from one that runs inside Windows. */
export interface HostFacts {
  readonly release?: string;
}

export class UnsupportedBundlePlatformError extends Error {
  override readonly name = "UnsupportedBundlePlatformError";

  constructor(platforms: readonly string[], platform: string) {
    super(`Bundle supports Host platforms ${platforms.join(", ")}; the KIV Host is running ${platform}`);
  }
}

/** Refuses a host that a bundle's `kiv.bundle.platforms` leaves out. */
export function assertBundlePlatform(
  platforms: unknown,
  platform: string = process.platform,
  facts: HostFacts = {},
): void {
  if (platforms === undefined) return;
  if (!isPlatformList(platforms)) {
    throw new TypeError(
      `kiv.bundle.platforms must be a non-empty list of platform names (${PLATFORMS.join(", ")}) or "wsl"`,
    );
  }
  if (platforms.includes(platform)) return;
  // WSL reports its platform as linux, so the kernel release decides: one with "microsoft" in it
  // satisfies ["wsl"], that of a plain Linux doesn't. A list with "linux" has already accepted
  // both above.
  if (platforms.includes("wsl") && platform === "linux" && /microsoft/i.test(facts.release ?? release())) return;
  throw new UnsupportedBundlePlatformError(platforms, platform);
}

function isPlatformList(value: unknown): value is string[] {
  return Array.isArray(value) && value.length > 0 && value.every((name) => name === "wsl" || PLATFORMS.includes(name));
}
