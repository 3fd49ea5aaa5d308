import { randomUUID } from "node:crypto";
import { constants } from "node:fs";
import { copyFile, type FileHandle, link, open, rename, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { FsError, type FsTarget, type FsVersion } from "@quorvane-ai/kiv-fs";
import {
  assertNotAborted,
  changedSinceRead,
  isPermissionError,
  messageOf,
  notObserved,
  notRegularFile,
  writeIoError,
} from "./failures.ts";
import { type FileProbe, probe, probeOf } from "./file-probe.ts";
import { ensureDirectoryOf, withHeldDirectory } from "./held-directory.ts";
import { copyWindowsAccess } from "./windows-access.ts";

export interface Publication {
  readonly target: FsTarget;
  readonly content: string;
  /** The file whose place the new one takes. It keeps that one's owner and permissions. */
  readonly predecessor?: { readonly path: string; readonly found: FileProbe } | undefined;
  /** Fails rather than replace a file. */
  readonly mustCreate?: boolean;
  /** Fails rather than replace another version than this. */
  readonly replaced?: FsVersion | undefined;
  readonly signal?: AbortSignal | undefined;
}

/**
 * Puts a file in place in one step: whoever reads it finds the old content or the new one. Answers with the version of
 * what was written, so that a change by somebody else right after it isn't taken for ours.
 */
export async function publishFile(publication: Publication): Promise<FsVersion> {
  const { target, predecessor } = publication;
  try {
    if (predecessor?.path !== target.targetKey) await ensureDirectoryOf(target);
    return await withHeldDirectory(target, async (path) => versionNow(path, await publishAt(path, publication)));
  } catch (error) {
    throw writeIoError(target.displayPath, error);
  }
}

/** The staged file lies beside the target: only within one file system does a name change in one step. */
async function publishAt(path: string, publication: Publication): Promise<FileProbe> {
  const { target, mustCreate = false, replaced, signal } = publication;
  const staged = join(dirname(path), `.${randomUUID()}.tmp`);
  try {
    const written = await stage(staged, publication);
    assertNotAborted("write", signal);
    if (mustCreate) {
      await publishNew(staged, path, target.displayPath);
      await rm(staged, { force: true });
    } else {
      // Getting the content to disk takes long enough for somebody else to save the file meanwhile.
      if (replaced && replaced !== (await probe(path))?.version) throw changedSinceRead("write", target.displayPath);
      await rename(staged, path);
    }
    return written;
  } catch (error) {
    await removeStaged(staged, error);
    throw error;
  }
}

async function stage(path: string, { content, predecessor }: Publication): Promise<FileProbe> {
  // The content may be private: others get in once the owner and the permissions are right.
  const file = await open(path, "wx", predecessor ? 0o600 : 0o666);
  let written: FileProbe;
  try {
    await file.writeFile(content);
    if (predecessor) await takeOverAccess(file, predecessor.found);
    await file.sync();
    written = probeOf(await file.stat({ bigint: true }));
  } finally {
    await file.close();
  }
  if (predecessor && process.platform === "win32") copyWindowsAccess(predecessor.path, path);
  return written;
}

async function takeOverAccess(file: FileHandle, { uid, gid, mode }: FileProbe): Promise<void> {
  const own = await file.stat();
  if (own.uid !== uid || own.gid !== gid) {
    // Only an administrator may give files away. Everybody else owns the new file, but can leave it to the old one's group.
    for (const owner of new Set([own.uid, uid])) {
      await file.chown(owner, gid).catch((error: unknown) => {
        if (!isPermissionError(error)) throw error;
      });
    }
  }
  await file.chmod(mode);
}

/** Makes a hard link to the staged file, which works only where there is no file. */
async function publishNew(staged: string, path: string, displayPath: string): Promise<void> {
  try {
    await link(staged, path).catch(async (error: unknown) => {
      // File systems such as those of memory cards have no hard links.
      if (!["EPERM", "ENOTSUP", "EOPNOTSUPP"].includes(String((error as NodeJS.ErrnoException).code))) throw error;
      await copyFile(staged, path, constants.COPYFILE_EXCL);
    });
  } catch (error) {
    throw await guardedCreateFailure(path, displayPath, error);
  }
}

/** Why there could be no new file, told by what stands in its place. */
async function guardedCreateFailure(path: string, displayPath: string, cause: unknown): Promise<FsError> {
  const failed = (error: unknown): FsError =>
    new FsError(`cannot write "${displayPath}": ${messageOf(error)}`, "FS_IO_ERROR", { cause: error });
  try {
    const found = await probe(path, "itself");
    if (found && found.type !== "file") return notRegularFile("write", displayPath, { cause });
    const isTaken = found !== undefined || (cause as NodeJS.ErrnoException).code === "EEXIST";
    return isTaken ? notObserved(displayPath, { cause }) : failed(cause);
  } catch (error) {
    return failed(error);
  }
}

async function removeStaged(staged: string, cause: unknown): Promise<void> {
  try {
    await rm(staged, { force: true });
  } catch (error) {
    throw new FsError(
      `write failed (${messageOf(cause)}) and temp cleanup failed (${messageOf(error)})`,
      "FS_NOT_FOUND",
      { cause },
    );
  }
}

/** A file that isn't the written one any more has a version that the writer must not know. */
async function versionNow(path: string, written: FileProbe): Promise<FsVersion> {
  const found = await probe(path);
  return found && found.contentKey === written.contentKey ? found.version : written.version;
}
