/*
 * Downloads a pinned archive, compares its SHA-256 with the pin, unpacks it with the system's tar
 * and moves the result to a directory named after the digest. All work before that last rename
 * happens in a new staging directory, which is removed whether the install succeeds or fails.
 * Errors from the download onwards come out as ComputerUseInstallError with their cause attached.
 */
import { execFile } from "node:child_process";
import { createHash } from "node:crypto";
import { createWriteStream } from "node:fs";
import { chmod, mkdir, mkdtemp, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { promisify } from "node:util";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { messageOf } from "@quorvane-ai/kiv-error";
import { childEnv } from "@quorvane-ai/kiv-subprocess";
import type { Environment } from "../assembly/server.ts";
import { systemTar } from "../local-files/index.ts";
import { createSystemProxyReader, openDownload } from "../proxy/index.ts";
import { ComputerUseInstallError, type PinnedAsset } from "./pin-list.ts";

const MOST_BYTES = 500 * 1024 * 1024;
const INSTALL_TIMEOUT_MS = 10 * MINUTE_MS;
const system = createSystemProxyReader();

export interface Installation {
  /** Holds the installed driver. */
  directory: string;
  asset: PinnedAsset;
  env: Environment;
  signal: AbortSignal;
}

/** Named after its archive, so a driver that is there is the pinned one. */
export function driverHomeOf(directory: string, { sha256 }: PinnedAsset): string {
  // Uses the first 16 hex digits of the digest, so a changed pin leads to another directory and
  // installing it leaves the old one alone.
  return join(directory, sha256.slice(0, 16));
}

/** Nothing is unpacked before its digest is the pinned one, and the driver appears whole or not at all. */
export async function installCuaDriver({ directory, asset, env, signal: stop }: Installation): Promise<void> {
  // One signal covers the download and the unpacking, so the ten minutes are for both together and
  // not for each.
  const signal = AbortSignal.any([stop, AbortSignal.timeout(INSTALL_TIMEOUT_MS)]);
  await mkdir(directory, { recursive: true, mode: 0o700 });
  // Staging lies inside the target directory so that the final rename stays on one file system;
  // across two it would fail.
  const staging = await mkdtemp(join(directory, "download-"));
  const [archive, unpacked] = [join(staging, "archive"), join(staging, "driver")];
  try {
    const digest = await save(await openDownload(asset.url, { env, system }, signal), archive, signal);
    if (digest !== asset.sha256) throw new Error("下载到的文件和钉版本表里的校验值对不上");
    await mkdir(unpacked);
    await promisify(execFile)(systemTar(), ["-xf", archive, "-C", unpacked], { env: childEnv(), signal });
    await chmod(join(unpacked, asset.file), 0o700);
    const home = driverHomeOf(directory, asset);
    // A rename can't replace a directory that has files in it, so an earlier install of the same
    // archive has to go first.
    await rm(home, { recursive: true, force: true });
    await rename(unpacked, home);
  } catch (cause) {
    throw new ComputerUseInstallError("provider_error", `驱动没装上：${messageOf(cause)}`, { cause });
  } finally {
    await rm(staging, { recursive: true, force: true });
  }
}

/** Gives the SHA-256 of what it wrote. */
async function save(download: AsyncIterable<Buffer>, path: string, signal: AbortSignal): Promise<string> {
  const digest = createHash("sha256");
  async function* measured() {
    let size = 0;
    for await (const chunk of download) {
      size += chunk.length;
      // Checked before the chunk is hashed or passed on, so no more than 500 MiB reach the disk,
      // and the throw fails the whole pipeline.
      if (size > MOST_BYTES) throw new Error("下载的文件太大");
      digest.update(chunk);
      yield chunk;
    }
  }
  await pipeline(measured, createWriteStream(path), { signal });
  return digest.digest("hex");
}
