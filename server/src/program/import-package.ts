/*
 * Runs one import from start to finish: the settings are checked before the directory is touched,
 * the lock is held throughout the import, and the summary is printed only once that has succeeded.
 */
import { resolve } from "node:path";
import { systemClock } from "@plenvaro/core";
import { FEATURES } from "../assembly/features.ts";
import type { Environment } from "../assembly/server.ts";
import { BackupError, importWorkspace } from "../backup/index.ts";
import { SECRETS_KEY_ENV } from "../secrets/secrets-key.ts";
import { lockDataDirectory } from "./directory-lock.ts";
import { readSettings } from "./settings.ts";
import { StartError } from "./start-error.ts";

/** `plenvaro import`: puts a package into the data directory, on which no server may run. */
export async function importPackage(env: Environment, path: string, force: boolean): Promise<void> {
  const { dataDir } = readSettings(env, FEATURES);
  // Taken before the `try`, because a failed attempt leaves no lock for `finally` to release.
  const lock = await lockDataDirectory(dataDir);
  try {
    const directory = { dataDir, features: FEATURES, env, clock: systemClock };
    // A relative package path counts from the working directory, not from the data directory.
    const { manifest, replaced } = await importWorkspace({ ...directory, pkg: resolve(path), force });
    const lines = [`已导入到 ${dataDir}（包做于 ${manifest.created_at}）`];
    for (const { name, chain } of manifest.brands) lines.push(`品牌「${name}」：${chain.count} 条事件，事件链完好`);
    if (replaced) lines.push(`被换掉的文件留在 ${replaced}`);
    if (manifest.purpose === "backup")
      lines.push(`启动时要用原来的密钥：设置 ${SECRETS_KEY_ENV}，或放回原来的 keys.json`);
    process.stdout.write(lines.map((line) => `[plenvaro] ${line}\n`).join(""));
  } catch (error) {
    // Only a BackupError is turned into a StartError, with its message and cause kept; other
    // errors pass through unchanged.
    throw error instanceof BackupError ? new StartError("import_refused", error.message, error) : error;
  } finally {
    lock.release();
  }
}
