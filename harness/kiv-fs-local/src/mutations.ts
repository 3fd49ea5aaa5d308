/*
 * Carries out changes to text files: write, edit or patch, move and delete. They begin by probing
 * the target and comparing it with what the caller expects, then read the old text, and publish or
 * remove last. Since time passes between the check and the change, the version goes along to
 * publishFile, which compares it again just before the exchange. The results carry the text before
 * the change and, except for a deletion, the text after it, so that callers can show a difference.
 */
import { rm } from "node:fs/promises";
import {
  applyLiteralEdit,
  type FsDeleteResult,
  type FsEditResult,
  FsError,
  type FsLiteralEdit,
  type FsTarget,
  type FsVersionExpectation,
  type FsWriteExpectation,
  type FsWriteResult,
  withLfEndings,
} from "@quorvane-ai/kiv-fs";
import { type DiffBasisOptions, readTextForDiff } from "./diff-basis.ts";
import { readForEdit } from "./editable-text.ts";
import {
  assertNotAborted,
  changedSinceRead,
  fsErrorFromErrno,
  isPermissionError,
  messageOf,
  notObserved,
  notRegularFile,
} from "./failures.ts";
import { type FileProbe, probe } from "./file-probe.ts";
import { withHeldDirectory } from "./held-directory.ts";
import { publishFile } from "./publish-file.ts";

/** Each of these expects that its caller holds the locks of the targets. */

export async function writeFile(
  target: FsTarget,
  content: string,
  expectation: FsWriteExpectation | undefined,
  maxDiffBytes: number,
  signal: AbortSignal | undefined,
): Promise<FsWriteResult> {
  assertNotAborted("write", signal);
  const found = await writeTarget(target, expectation);
  // Counts bytes, not characters, and the limit itself is already too much: with 1000, content of
  // 999 bytes is compared and content of 1000 isn't. Then the old text isn't even read.
  const isComparable = found !== undefined && Buffer.byteLength(content) < maxDiffBytes;
  const options: DiffBasisOptions = { verb: "write", maxBytes: maxDiffBytes, signal };
  const before = isComparable ? await readTextForDiff(target.targetKey, options) : null;
  // The expectation is passed on although writeTarget has checked it, because the file may appear
  // or change while the new content is being staged. Without an expectation, the write replaces
  // whatever version is there.
  const version = await publishFile({
    target,
    content,
    predecessor: found && { path: target.targetKey, found },
    mustCreate: expectation?.kind === "createIfAbsent",
    replaced: expectation?.kind === "replaceIfVersion" ? expectation.version : undefined,
    signal,
  });
  return { operation: found ? "update" : "create", version, before, after: withLfEndings(content) };
}

export async function rewriteFile(
  target: FsTarget,
  change: FsLiteralEdit | ((text: string) => string),
  expectation: FsVersionExpectation | undefined,
  signal: AbortSignal | undefined,
): Promise<FsEditResult> {
  const isPatch = typeof change === "function";
  // Must come before the text is read. A change made during or after the reading then differs from
  // this version, and publishFile refuses to replace it. That holds even when the caller gave no
  // expectation.
  const found = await requireFile(isPatch ? "patch" : "edit", target, expectation);
  const { text, restore } = await readForEdit(target, signal);
  const after = isPatch ? change(text) : applyLiteralEdit(text, change, target.displayPath);
  const content = isPatch ? restore(after) : restore(after, change);
  const predecessor = { path: target.targetKey, found };
  const version = await publishFile({ target, content, predecessor, replaced: found.version, signal });
  return { version, before: text, after };
}

/** Leaves everything as it was when any step fails. */
export async function moveFile(
  target: FsTarget,
  destination: FsTarget,
  change: (text: string) => string,
  expectation: FsVersionExpectation | undefined,
  signal: AbortSignal | undefined,
): Promise<FsEditResult> {
  const found = await requireFile("move", target, expectation);
  await refuseLink("move", target);
  const { text, restore } = await readForEdit(target, signal);
  const after = change(text);
  // The source is the predecessor, so the new file takes over its owner and permissions. As its
  // path isn't the destination's, publishFile also creates missing directories. This call stays
  // outside the try: when it fails because the destination exists, the clean-up below must not
  // delete that file.
  const version = await publishFile({
    target: destination,
    content: restore(after),
    predecessor: { path: target.targetKey, found },
    mustCreate: true,
    signal,
  });
  try {
    // Compares with the version found at the start, so a source that somebody saved during the
    // publication isn't deleted with their changes.
    await requireFile("move", target, found);
    await removeFile(target);
  } catch (error) {
    await removeFile(destination);
    throw error;
  }
  return { version, before: text, after };
}

export async function deleteFile(
  target: FsTarget,
  expectation: FsVersionExpectation | undefined,
  maxDiffBytes: number,
  signal: AbortSignal | undefined,
): Promise<FsDeleteResult> {
  await requireFile("delete", target, expectation);
  await refuseLink("delete", target);
  const before = await readTextForDiff(target.targetKey, { verb: "delete", maxBytes: maxDiffBytes, signal });
  // The last chance to abort. Once the removal has begun, the signal is no longer looked at.
  assertNotAborted("delete", signal);
  await removeFile(target);
  return { before };
}

/**
 * Answers with undefined when there is no file, which means a creation. Only replaceIfVersion
 * makes a missing file an error.
 */
async function writeTarget(
  target: FsTarget,
  expectation: FsWriteExpectation | undefined,
): Promise<FileProbe | undefined> {
  const { displayPath } = target;
  const found = await look("write", target);
  if (found && found.type !== "file") throw notRegularFile("write", displayPath);
  if (expectation?.kind === "createIfAbsent" && found) throw notObserved(displayPath);
  if (expectation?.kind === "replaceIfVersion") {
    if (!found) throw new FsError(`cannot write "${displayPath}": file no longer exists`, "FS_STALE_VERSION");
    if (found.version !== expectation.version) throw changedSinceRead("write", displayPath);
  }
  return found;
}

/**
 * A missing file counts as changed since it was read, with FS_STALE_VERSION, even without an
 * expectation. The type is tested before the version, so a directory is reported as such and not
 * as stale.
 */
async function requireFile(
  verb: string,
  target: FsTarget,
  expectation: FsVersionExpectation | undefined,
): Promise<FileProbe> {
  const found = await look(verb, target);
  if (!found) throw changedSinceRead(verb, target.displayPath);
  if (found.type !== "file") throw notRegularFile(verb, target.displayPath);
  if (expectation && expectation.version !== found.version) throw changedSinceRead(verb, target.displayPath);
  return found;
}

/** Removing what a link leads to isn't what is meant by removing the link. */
async function refuseLink(verb: string, { displayPath }: FsTarget): Promise<void> {
  // Looks at the display path because the key may already be the file behind the link. For a link
  // a to a file b, requireFile sees the file b, while this sees the link a and refuses.
  if ((await probe(displayPath, "itself"))?.type !== "file") throw notRegularFile(verb, displayPath);
}

async function removeFile(target: FsTarget): Promise<void> {
  try {
    await withHeldDirectory(target, (path) => rm(path));
  } catch (error) {
    // Comes from withHeldDirectory when the directory has been replaced. Wrapping it would turn
    // its FS_STALE_VERSION into FS_IO_ERROR.
    if (error instanceof FsError) throw error;
    const code = isPermissionError(error) ? "FS_PERMISSION_DENIED" : "FS_IO_ERROR";
    throw new FsError(`cannot delete "${target.displayPath}": ${messageOf(error)}`, code, { cause: error });
  }
}

/**
 * Adds the verb and the display path to failures of the probe. A missing file isn't among them: it
 * gives undefined, and the callers decide what that means.
 */
async function look(verb: string, { targetKey, displayPath }: FsTarget): Promise<FileProbe | undefined> {
  try {
    return await probe(targetKey);
  } catch (error) {
    throw fsErrorFromErrno(verb, displayPath, error);
  }
}
