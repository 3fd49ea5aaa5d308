/*
 * Works out which pinned driver archive fits the machine. platformKey turns Node's platform and
 * architecture into a key, readLock loads the lock file and checks its shape, and assetOf looks
 * the key up in it. An unsupported machine gives undefined, which assetOf accepts, while a missing
 * or malformed lock file throws ComputerUseInstallError.
 */
import { existsSync, readFileSync } from "node:fs";
import { ApiError } from "@plenvaro/api";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { findReleaseFile, isPinList, type PinList } from "../assembly/pin-list.ts";

const LOCK_FILE = "computer-use.lock.json";
const SYSTEMS = new Map([
  ["darwin", "darwin"],
  ["win32", "windows"],
  ["linux", "linux"],
]);

/** A tar archive with the driver in it. */
export interface PinnedAsset {
  url: string;
  sha256: string;
  /** The program's path in the archive. */
  file: string;
}

export class ComputerUseInstallError extends ApiError {}

/**
 * On win32 with x64 this gives windows-x64. Another architecture, such as ia32, or a system
 * outside the map gives undefined.
 */
export function platformKey(platform: string = process.platform, arch: string = process.arch): string | undefined {
  const system = SYSTEMS.get(platform);
  return system && ["arm64", "x64"].includes(arch) ? `${system}-${arch}` : undefined;
}

export function readLock(path = findReleaseFile(LOCK_FILE)): PinList {
  if (path === undefined || !existsSync(path)) {
    throw new ComputerUseInstallError("not_implemented", `这个发行版里没有 ${LOCK_FILE}`);
  }
  const refusal = `${path} 不是一份电脑操控驱动的钉版本表`;
  let json: unknown;
  try {
    json = JSON.parse(readFileSync(path, "utf8"));
  } catch (cause) {
    throw new ComputerUseInstallError("invalid_input", refusal, { cause });
  }
  if (!isPinList(json)) throw new ComputerUseInstallError("invalid_input", refusal);
  return json;
}

/**
 * An entry that lacks one of the three strings counts as no asset at all. The digest is put in
 * lower case because installCuaDriver compares it by plain equality with Node's lower-case hex.
 */
export function assetOf({ cli }: PinList, key: string | undefined): PinnedAsset | undefined {
  const asset = key === undefined ? undefined : cli.assets[key];
  const { url, sha256, file } = isRecord(asset) ? asset : {};
  const isWhole = typeof url === "string" && typeof sha256 === "string" && typeof file === "string";
  return isWhole ? { url, sha256: sha256.toLowerCase(), file } : undefined;
}
