import { constants, readlinkSync } from "node:fs";
import { type FileHandle, open } from "node:fs/promises";
import { dirname } from "node:path";

/** Non-blocking, since a FIFO may have taken the file's place. Windows has neither of the two flags. */
const FLAGS = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0) | (constants.O_NOFOLLOW ?? 0);

/**
 * Opens a file for reading by a path without links, and fails if a link has been put in since the path was resolved: what
 * was checked is then not what would be read. Only Linux also shows a link in place of a directory on the way.
 */
export async function openRealPath(realPath: string): Promise<FileHandle> {
  const handle = await open(realPath, FLAGS);
  try {
    // The kernel answers this from memory. The file's own name isn't compared: an atomic write may have replaced it.
    if (process.platform === "linux" && dirname(readlinkSync(`/proc/self/fd/${handle.fd}`)) !== dirname(realPath)) {
      throw new Error(`the directory of ${realPath} has been replaced`);
    }
    return handle;
  } catch (error) {
    await handle.close();
    throw error;
  }
}
