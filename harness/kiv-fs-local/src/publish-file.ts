import { randomUUID } from "node:crypto";
import { constants } from "node:fs";
import { copyFile, link, open, rename, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { FsError, type FsTarget, type FsVersion } from "@quorvane-ai/kiv-fs";
import {
  assertNotAborted,
  changedSinceRead,
  messageOf,
  notObserved,
  notRegularFile,
  writeIoError,
} from "./failures.ts";
import { copyAccess, type Predecessor } from "./file-access.ts";
import { type FileProbe, probe, probeOf } from "./file-probe.ts";
import { ensureDirectoryOf, withHeldDirectory } from "./held-directory.ts";
import { copyWindowsAccess } from "./windows-access.ts";

export interface Publication {
  readonly target: FsTarget;
  readonly content: string;
  /** The file whose place the new one takes. It keeps that one's owner, permissions and extended attributes. */
  readonly predecessor?: Predecessor | undefined;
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
    if (predecessor) await copyAccess(predecessor, file);
    await file.sync();
    written = probeOf(await file.stat({ bigint: true }));
  } finally {
    await file.close();
  }
  if (predecessor && process.platform === "win32") copyWindowsAccess(predecessor.path, path);
  return written;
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

/** Why the file couldn't be created, judged by what is at its path now. */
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
