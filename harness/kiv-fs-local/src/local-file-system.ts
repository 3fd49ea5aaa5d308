/*
 * Serves the harness's file operations from the local disk. A path first becomes a target: its key
 * is the real path that the operations work on and lock, its display path is what messages show.
 * Looking and reading take no locks and go to the probe and the read functions. Changes go through
 * mutate, which takes the locks of the targets, asks assertMutable about them and then runs a
 * function of mutations.ts. Failures to look come out as FsErrors with the display path in their
 * message.
 */
import { constants } from "node:fs";
import { access, readdir } from "node:fs/promises";
import { basename, join, sep } from "node:path";
import { pathToFileURL } from "node:url";
import {
  type FileSystem,
  type FsByteRange,
  type FsDeleteResult,
  type FsDirectoryEntry,
  type FsEditResult,
  type FsEntryInfo,
  FsError,
  type FsLiteralEdit,
  type FsPathOptions,
  type FsResolveOptions,
  type FsTarget,
  FsTargetKey,
  type FsVersionExpectation,
  type FsWriteExpectation,
  type FsWriteResult,
} from "@quorvane-ai/kiv-fs";
import { applyHunks, type PatchHunk } from "@quorvane-ai/kiv-fs-patch";
import { isLexicallyUnder, type SandboxPolicy } from "@quorvane-ai/kiv-sandbox-policy";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import { type Context, Service } from "@quorvane-ai/trellon";
import { DEFAULT_DIFF_BASIS_BYTES, MAX_DIFF_BASIS_BYTES } from "./diff-basis.ts";
import { expandHome, localDisplayPath } from "./display-path.ts";
import { assertNotAborted, fsErrorFromErrno, isMissing, writeIoError } from "./failures.ts";
import { type FileProbe, probe } from "./file-probe.ts";
import { KeyLocks } from "./key-locks.ts";
import { deleteFile, moveFile, rewriteFile, writeFile } from "./mutations.ts";
import { readByteWindow, readWholeBytes, readWholeText, streamWholeText } from "./read-file.ts";
import { realTarget } from "./real-target.ts";
import { watchPath } from "./watch-target.ts";

/** The files of the machine that the harness runs on. Confines nothing. */
export class LocalFileSystem extends Service implements FileSystem {
  static readonly Config = Schema.object({
    cwd: Schema.string().description(
      "Where relative paths start; by default the directory the harness was started in.",
    ),
    diffBasisMaxBytes: Schema.number()
      .default(DEFAULT_DIFF_BASIS_BYTES)
      .description("From this size on, the text before a write or a deletion isn't kept for comparison."),
  }).default({});

  private readonly cwd: string;
  private readonly diffBasisMaxBytes: number;
  /**
   * Belongs to this instance: two instances don't wait for each other, even over the same file.
   */
  private readonly locks = new KeyLocks();

  constructor(ctx: Context, config: Resolved<typeof LocalFileSystem.Config>) {
    const { cwd, diffBasisMaxBytes } = config;
    // Stands before super, so a bad value ends the construction before the base class has done
    // anything. NaN, infinity and fractions fail the first test, zero and negative numbers the
    // second.
    if (
      !Number.isSafeInteger(diffBasisMaxBytes) ||
      diffBasisMaxBytes <= 0 ||
      diffBasisMaxBytes > MAX_DIFF_BASIS_BYTES
    ) {
      throw new Error(
        `fs-local: diffBasisMaxBytes must be a positive safe integer no greater than ${MAX_DIFF_BASIS_BYTES}`,
      );
    }
    super(ctx, "fs");
    this.cwd = cwd ?? process.cwd();
    this.diffBasisMaxBytes = diffBasisMaxBytes;
  }

  /**
   * The signal isn't handed to the path lookup, so it is checked on both sides: an abort during
   * the lookup still rejects, though not before the lookup is done.
   */
  async resolve(path: string, { cwd = this.cwd, signal }: FsResolveOptions = {}): Promise<FsTarget> {
    assertNotAborted("resolve", signal);
    const target = await this.targetOf(localDisplayPath(cwd, expandHome(path)));
    assertNotAborted("resolve", signal);
    return target;
  }

  async stat(target: FsTarget, signal?: AbortSignal): Promise<FsEntryInfo | undefined> {
    return look("stat", target.displayPath, () => probe(target.targetKey), signal);
  }

  /**
   * Takes a plain path instead of a target, because the key of a target may already lead past a
   * link. Here a link is reported as "symlink", with its own size and version.
   */
  async lstat(path: string, options: FsPathOptions = {}, signal?: AbortSignal): Promise<FsEntryInfo | undefined> {
    assertNotAborted("lstat", signal);
    // Only the test trims. The path is passed on with its blanks, since file names may begin or
    // end with them.
    if (path.trim() === "") throw new FsError("file_path must be a non-empty string", "FS_NOT_FOUND");
    const displayPath = localDisplayPath(options.cwd ?? this.cwd, expandHome(path));
    return look("lstat", displayPath, () => probe(displayPath, "itself"), signal);
  }

  async listDir({ targetKey, displayPath }: FsTarget, signal?: AbortSignal): Promise<FsDirectoryEntry[]> {
    assertNotAborted("list", signal);
    const names = await readdir(targetKey).catch((error: unknown) => {
      throw fsErrorFromErrno("list", displayPath, error);
    });
    // The root already ends with a separator: "/" and "etc" give "/etc", not "//etc".
    const directory = displayPath.endsWith(sep) ? displayPath : displayPath + sep;
    // Sorting goes by code units, so "B" comes before "a", and Promise.all keeps that order. One
    // unreadable entry doesn't fail the list, because entryAt catches the failures of its lookups.
    const entries = await Promise.all(names.sort().map((name) => entryAt(join(targetKey, name), directory + name)));
    assertNotAborted("list", signal);
    return entries;
  }

  readText(target: FsTarget, signal?: AbortSignal): Promise<string> {
    return readWholeText(target, signal);
  }

  streamText(target: FsTarget, signal?: AbortSignal): AsyncIterable<string> {
    return streamWholeText(target, signal);
  }

  readBytes(target: FsTarget, signal: AbortSignal | undefined, maxBytes: number): Promise<Buffer> {
    return readWholeBytes(target, signal, maxBytes);
  }

  readByteWindow(target: FsTarget, range: FsByteRange, signal?: AbortSignal): Promise<Buffer> {
    return readByteWindow(target, range, signal);
  }

  /**
   * Processes get the key and not the display path, so they open the same file that the operations
   * here work on.
   */
  processPath(target: FsTarget): string {
    return target.targetKey;
  }

  /** The host is this machine. */
  processPathFromHostPath(hostPath: string): string {
    return hostPath;
  }

  contains(root: FsTarget, target: FsTarget): boolean {
    return isLexicallyUnder(target.targetKey, root.targetKey);
  }

  /**
   * Characters with a meaning in URLs are escaped, so a space becomes %20. Joining strings by hand
   * would break such names.
   */
  fileUrl(target: FsTarget): string {
    return pathToFileURL(target.targetKey).href;
  }

  /**
   * An abort rejects with the signal's own reason here, not with an FsError as in the other
   * methods.
   */
  async watch(target: FsTarget, changed: (error?: Error) => void, signal: AbortSignal): Promise<() => Promise<void>> {
    signal.throwIfAborted();
    const found = await this.stat(target);
    signal.throwIfAborted();
    // A target that doesn't exist yet is watched as a file.
    return watchPath(target.targetKey, found?.type === "directory" ? "directory" : "file", changed, signal);
  }

  /**
   * The work is passed as a function, so that nothing is looked at before the lock is held. This
   * goes for the other changes too.
   */
  writeText(
    target: FsTarget,
    content: string,
    expectation?: FsWriteExpectation,
    signal?: AbortSignal,
    policy?: SandboxPolicy,
  ): Promise<FsWriteResult> {
    return this.mutate([target], policy, () => writeFile(target, content, expectation, this.diffBasisMaxBytes, signal));
  }

  editText(
    target: FsTarget,
    edit: FsLiteralEdit,
    expectation?: FsVersionExpectation,
    signal?: AbortSignal,
    policy?: SandboxPolicy,
  ): Promise<FsEditResult> {
    return this.mutate([target], policy, () => rewriteFile(target, edit, expectation, signal));
  }

  patchText(
    target: FsTarget,
    hunks: readonly PatchHunk[],
    expectation?: FsVersionExpectation,
    signal?: AbortSignal,
    policy?: SandboxPolicy,
  ): Promise<FsEditResult> {
    // Runs on the text that rewriteFile reads under the lock, not on what the caller saw when the
    // hunks were made.
    const change = (text: string): string => applyHunks(text, hunks);
    return this.mutate([target], policy, () => rewriteFile(target, change, expectation, signal));
  }

  moveText(
    target: FsTarget,
    destination: FsTarget,
    hunks: readonly PatchHunk[],
    expectation?: FsVersionExpectation,
    signal?: AbortSignal,
    policy?: SandboxPolicy,
  ): Promise<FsEditResult> {
    const change = (text: string): string => applyHunks(text, hunks);
    // Both paths are locked at once. KeyLocks sorts the keys, so a move from a to b and one from b
    // to a can't block each other.
    return this.mutate([target, destination], policy, () => moveFile(target, destination, change, expectation, signal));
  }

  deleteFile(
    target: FsTarget,
    expectation?: FsVersionExpectation,
    signal?: AbortSignal,
    policy?: SandboxPolicy,
  ): Promise<FsDeleteResult> {
    return this.mutate([target], policy, () => deleteFile(target, expectation, this.diffBasisMaxBytes, signal));
  }

  /** A new file takes the place of the old one, and for that the system asks only for rights on the directory. */
  async assertMutable({ targetKey, displayPath }: FsTarget, _policy?: SandboxPolicy): Promise<void> {
    try {
      await access(targetKey, constants.W_OK);
    } catch (error) {
      // A missing file is no obstacle, since a write may be about to create it. Other failures are
      // thrown, so a file without write permission is refused although its directory would allow
      // the exchange.
      if (!isMissing(error)) throw writeIoError(displayPath, error);
    }
  }

  /**
   * For callers that need several steps without a change in between. The operation must not call
   * writeText, editText or another change on the same keys: that would wait for a lock which is
   * released only when the operation ends.
   */
  withLocks<T>(keys: readonly FsTargetKey[], operation: () => Promise<T>): Promise<T> {
    return this.locks.withLocks(keys, operation);
  }

  private mutate<T>(
    targets: readonly FsTarget[],
    policy: SandboxPolicy | undefined,
    operation: () => Promise<T>,
  ): Promise<T> {
    const keys = targets.map(({ targetKey }) => targetKey);
    return this.withLocks(keys, async () => {
      // Checked under the locks and for all targets before the operation starts, so a move with a
      // refused destination hasn't touched its source.
      for (const target of targets) await this.assertMutable(target, policy);
      return operation();
    });
  }

  private async targetOf(displayPath: string): Promise<FsTarget> {
    try {
      return { targetKey: FsTargetKey(await realTarget(displayPath)), displayPath };
    } catch (error) {
      throw fsErrorFromErrno("resolve", displayPath, error);
    }
  }
}

/** What can't be looked at is still an entry, such as a link that leads nowhere or in a circle. */
async function entryAt(path: string, displayPath: string): Promise<FsDirectoryEntry> {
  const name = basename(path);
  // The name stays that of the entry, while the key is where it leads. If that can't be found out,
  // the entry's own path serves as the key.
  const target = { targetKey: FsTargetKey(await realTarget(path).catch(() => path)), displayPath };
  const found = await probe(target.targetKey).catch(() => undefined);
  if (!found) return { name, type: "other", target };
  return { name, type: found.type, target, version: found.version, size: found.size };
}

/**
 * Shared by stat and lstat. Nothing at the path gives undefined and no error, because the probe
 * has already sorted out that case.
 */
async function look(
  verb: string,
  displayPath: string,
  find: () => Promise<FileProbe | undefined>,
  signal: AbortSignal | undefined,
): Promise<FsEntryInfo | undefined> {
  assertNotAborted(verb, signal);
  const found = await find().catch((error: unknown) => {
    throw fsErrorFromErrno(verb, displayPath, error);
  });
  assertNotAborted(verb, signal);
  // Copies three fields, so that mode, owner and content key of the probe stay inside this
  // package.
  return found && { version: found.version, type: found.type, size: found.size };
}
