import type { FileHandle } from "node:fs/promises";
import { copyExtendedAttributes } from "./extended-attributes.ts";
import { isPermissionError } from "./failures.ts";
import type { FileProbe } from "./file-probe.ts";

/** The file that a new one replaces. */
export interface Predecessor {
  readonly path: string;
  readonly found: FileProbe;
}

/** Gives a new file the owner, group, mode and extended attributes of its predecessor, and never wider access. */
export async function copyAccess({ path, found }: Predecessor, file: FileHandle): Promise<void> {
  const gid = await copyOwnership(found, file);
  if (process.platform === "linux") copyExtendedAttributes(path, file.fd);
  await file.chmod(gid === found.gid ? found.mode : modeForAnotherGroup(found.mode));
}

/** Answers with the group that the file has afterwards. */
async function copyOwnership({ uid, gid }: FileProbe, file: FileHandle): Promise<number> {
  const own = await file.stat();
  if (own.uid === uid && own.gid === gid) return gid;
  // Only root may change the owner. Other users own the new file, but can keep the group if they belong to it.
  for (const owner of new Set([own.uid, uid])) {
    await file.chown(owner, gid).catch((error: unknown) => {
      if (!isPermissionError(error)) throw error;
    });
  }
  return (await file.stat()).gid;
}

/** With another group, users move between "group" and "other". So both get only what both had, and setgid goes. */
function modeForAnotherGroup(mode: number): number {
  const common = (mode >> 3) & mode & 0o7;
  return (mode & 0o5700) | (common << 3) | common;
}
