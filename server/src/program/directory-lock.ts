import { join } from "node:path";
import { acquireFileLock, FileLockError, type FileLock } from "@quorvane-ai/kiv-util-fs";
import { LOCKED_NAME } from "../assembly/own-files.ts";
import { StartError } from "./start-error.ts";

/** Makes the directory if it is missing, and keeps every other server out of it until released or dead. */
export async function lockDataDirectory(dataDir: string): Promise<FileLock> {
  try {
    return await acquireFileLock(join(dataDir, LOCKED_NAME), { waitMs: 0 });
  } catch (error) {
    if (error instanceof FileLockError && error.code === "LOCK_BUSY") {
      throw new StartError(
        "directory_in_use",
        `数据目录 ${dataDir} 正被另一个 Plenvaro 服务使用。先停掉它，或用 PLENVARO_DATA_DIR 换一个目录。`,
      );
    }
    throw new StartError(
      "directory_unusable",
      `数据目录 ${dataDir} 用不了（${(error as Error).message}）。请检查 PLENVARO_DATA_DIR 和目录的权限。`,
      error,
    );
  }
}
