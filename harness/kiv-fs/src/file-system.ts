import type { PatchHunk } from "@quorvane-ai/kiv-fs-patch";
import type { SandboxMode, SandboxPolicy } from "@quorvane-ai/kiv-sandbox-policy";
import type {
  FsDeleteResult,
  FsEditResult,
  FsLiteralEdit,
  FsVersionExpectation,
  FsWriteExpectation,
  FsWriteResult,
} from "./mutation.ts";
import type { FsDirectoryEntry, FsEntryInfo, FsTarget, FsTargetKey } from "./target.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    fs: FileSystem;
  }
}

export interface FsPathOptions {
  /** Where relative paths start; by default the service's own directory. */
  readonly cwd?: string | undefined;
}

export interface FsResolveOptions extends FsPathOptions {
  readonly signal?: AbortSignal | undefined;
}

export interface FsByteRange {
  readonly offset: number;
  readonly length: number;
}

/**
 * The way to every file. What goes wrong is an `FsError`. Reads never see a half-written file.
 *
 * The mutations of one file run one after another, and each checks its expectation when its turn has come.
 */
export interface FileSystem {
  /** Present when the service refuses changes that a sandbox policy doesn't allow. */
  readonly sandboxMode?: SandboxMode;

  resolve(path: string, options?: FsResolveOptions): Promise<FsTarget>;
  /** Follows links. Nothing when there is no entry. */
  stat(target: FsTarget, signal?: AbortSignal): Promise<FsEntryInfo | undefined>;
  /** Doesn't follow a link at the end of the path. */
  lstat(path: string, options?: FsPathOptions, signal?: AbortSignal): Promise<FsEntryInfo | undefined>;
  listDir(target: FsTarget, signal?: AbortSignal): Promise<FsDirectoryEntry[]>;

  readText(target: FsTarget, signal?: AbortSignal): Promise<string>;
  streamText(target: FsTarget, signal?: AbortSignal): AsyncIterable<string>;
  readBytes(target: FsTarget, signal: AbortSignal | undefined, maxBytes: number): Promise<Buffer>;
  /** Fewer bytes than asked for at the end of the file. */
  readByteWindow(target: FsTarget, range: FsByteRange, signal?: AbortSignal): Promise<Buffer>;

  /** The path under which child processes find the target. */
  processPath(target: FsTarget): string;
  /** The same for a path of the host. Nothing when child processes can't reach it. */
  processPathFromHostPath(hostPath: string): string | undefined;
  /** Whether the second target is the first or lies below it. */
  contains(root: FsTarget, target: FsTarget): boolean;
  fileUrl(target: FsTarget): string;
  /** Reports each change of a file, or of a directory's own entries, until the returned function is called. */
  watch(target: FsTarget, changed: (error?: Error) => void, signal: AbortSignal): Promise<() => Promise<void>>;

  writeText(
    target: FsTarget,
    content: string,
    expectation?: FsWriteExpectation,
    signal?: AbortSignal,
    policy?: SandboxPolicy,
  ): Promise<FsWriteResult>;
  editText(
    target: FsTarget,
    edit: FsLiteralEdit,
    expectation?: FsVersionExpectation,
    signal?: AbortSignal,
    policy?: SandboxPolicy,
  ): Promise<FsEditResult>;
  patchText(
    target: FsTarget,
    hunks: readonly PatchHunk[],
    expectation?: FsVersionExpectation,
    signal?: AbortSignal,
    policy?: SandboxPolicy,
  ): Promise<FsEditResult>;
  /** Patches a file and gives it another path, where there must be nothing yet. */
  moveText(
    target: FsTarget,
    destination: FsTarget,
    hunks: readonly PatchHunk[],
    expectation?: FsVersionExpectation,
    signal?: AbortSignal,
    policy?: SandboxPolicy,
  ): Promise<FsEditResult>;
  deleteFile(
    target: FsTarget,
    expectation?: FsVersionExpectation,
    signal?: AbortSignal,
    policy?: SandboxPolicy,
  ): Promise<FsDeleteResult>;
  /**
   * Fails when the target is write-protected, and with `FS_SANDBOX_DENIED` when the policy keeps it from being changed.
   * Every mutation asks by itself.
   */
  assertMutable(target: FsTarget, policy?: SandboxPolicy): Promise<void>;

  /** Runs an operation that no mutation of these files can interrupt. It must not call one itself. */
  withLocks<T>(keys: readonly FsTargetKey[], operation: () => Promise<T>): Promise<T>;
}
