import { createHash, randomUUID } from "node:crypto";
import { createReadStream } from "node:fs";
import { chmod, type FileHandle, link, open, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { ensureDirectory } from "@quorvane-ai/kiv-util-fs";
import { AttachmentError, writeFailure } from "./attachment-error.ts";
import { ensureDurableDirectory, syncDirectoriesBelow } from "./durable-directory.ts";
import { durableHomeOf, stagingDirectoryOf } from "./store-layout.ts";
import { untilAborted } from "./until-aborted.ts";

export type ByteChunks = AsyncIterable<Uint8Array> | Iterable<Uint8Array>;

/** A complete file that has no final name yet. */
export interface StagedObject {
  readonly path: string;
  readonly sha256: string;
  readonly bytes: number;
}

/** Publishes bytes whose digest is known. */
export async function publishImmutableObject(
  root: string,
  target: string,
  data: Uint8Array,
  sha256: string,
): Promise<void> {
  const staged = await stageImmutableObject(root, [data]);
  if (staged.sha256 !== sha256) {
    await abandonTemporary(staged.path);
    throw new AttachmentError("Attachment bytes do not match their publication digest.", "ATTACHMENT_CORRUPT");
  }
  await publishStagedObject(root, target, staged);
}

/** Publishes a stream under a name that depends on what it held. */
export async function publishImmutableObjectStream(
  root: string,
  chunks: ByteChunks,
  targetFor: (sha256: string) => string,
  signal?: AbortSignal,
): Promise<{ readonly sha256: string; readonly bytes: number }> {
  const staged = await stageImmutableObject(root, chunks, signal);
  await publishStagedObject(root, targetFor(staged.sha256), staged);
  return { sha256: staged.sha256, bytes: staged.bytes };
}

/** Makes a hard link to a published object. */
export async function publishImmutableAlias(
  root: string,
  source: string,
  target: string,
  sha256: string,
): Promise<void> {
  try {
    await ensureDurableDirectory(dirname(target), durableHomeOf(root));
    await linkObject(source, target, sha256);
    await sealObject(root, target);
  } catch (error) {
    throw writeFailure(error);
  }
}

/** Writes the chunks to disk under a private name. */
export async function stageImmutableObject(
  root: string,
  chunks: ByteChunks,
  signal?: AbortSignal,
): Promise<StagedObject> {
  const directory = stagingDirectoryOf(root);
  const path = join(directory, randomUUID());
  let file: FileHandle | undefined;
  try {
    // The home belongs to others too: only a missing one is made private.
    await ensureDirectory(durableHomeOf(root), 0o700);
    await ensureDurableDirectory(directory, durableHomeOf(root));
    file = await open(path, "wx", 0o600);
    const hash = createHash("sha256");
    let bytes = 0;
    for await (const chunk of untilAborted(chunks, signal)) {
      await file.writeFile(chunk);
      hash.update(chunk);
      bytes += chunk.length;
    }
    signal?.throwIfAborted();
    await file.sync();
    signal?.throwIfAborted();
    await file.close();
    return { path, sha256: hash.digest("hex"), bytes };
  } catch (error) {
    // The first failure is the one to report.
    await file?.close().catch(() => undefined);
    await abandonTemporary(path);
    throw signal?.aborted ? error : writeFailure(error);
  }
}

/**
 * A final name is only ever made by linking a complete file, so no crash leaves half an object under one. Writers of the
 * same content may meet here: the first makes the name, the others find their own bytes there.
 */
async function publishStagedObject(root: string, target: string, staged: StagedObject): Promise<void> {
  try {
    await ensureDurableDirectory(dirname(target), durableHomeOf(root));
    await linkObject(staged.path, target, staged.sha256);
    // Before the file becomes read-only: Windows doesn't remove any name of such a file.
    await removeTemporary(staged.path);
    await sealObject(root, target);
  } catch (error) {
    await abandonTemporary(staged.path);
    throw writeFailure(error);
  }
}

async function linkObject(source: string, target: string, sha256: string): Promise<void> {
  try {
    await link(source, target);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    if ((await digestOfFile(target)) === sha256) return;
    throw new AttachmentError("Stored attachment failed integrity verification.", "ATTACHMENT_CORRUPT");
  }
}

async function sealObject(root: string, target: string): Promise<void> {
  await chmod(target, 0o400);
  await syncDirectoriesBelow(root, dirname(target));
}

async function digestOfFile(path: string): Promise<string> {
  const hash = createHash("sha256");
  for await (const chunk of createReadStream(path)) hash.update(chunk as Buffer);
  return hash.digest("hex");
}

function removeTemporary(path: string): Promise<void> {
  return rm(path, { force: true });
}

/** After a failure, which is the one to report: what kept the file from being written may keep it from being removed. */
function abandonTemporary(path: string): Promise<void> {
  return removeTemporary(path).catch(() => undefined);
}
