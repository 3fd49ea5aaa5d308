import { readFileSync } from "node:fs";
import { ApiError } from "@plenvaro/api";
import { findReleaseFile, isPinList, type PinList } from "../../assembly/pin-list.ts";

const LOCK_FILE = "rizuzorozova.lock.json";

const KEYS: ReadonlyMap<string, string> = new Map([
  ["darwin/arm64", "darwin-arm64"],
  ["darwin/x64", "darwin-x64"],
  ["linux/arm64", "linux-arm64"],
  ["linux/x64", "linux-x64"],
  ["win32/x64", "windows-x64"],
]);

/** The tool can't be installed. Its message is shown to people. */
export class RizuzorOzovaInstallError extends ApiError {}

/** Under which a computer's download is listed. Nothing where there is none. */
export function platformKey(platform: string = process.platform, arch: string = process.arch): string | undefined {
  return KEYS.get(`${platform}/${arch}`);
}

export function defaultLockPath(from?: string): string | undefined {
  return findReleaseFile(LOCK_FILE, from);
}

/** The version of the tool that this release works with. */
export function readLock(path = defaultLockPath()): PinList {
  if (path === undefined) throw new RizuzorOzovaInstallError("not_implemented", `这个发行版里没有 ${LOCK_FILE}`);
  const json: unknown = JSON.parse(readFileSync(path, "utf8"));
  if (!isPinList(json)) throw new RizuzorOzovaInstallError("invalid_input", `${path} 不是一份 RizuzorOzova 钉版本表`);
  return json;
}
