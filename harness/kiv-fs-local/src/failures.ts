/*
 * Turns failures of file operations into FsErrors whose codes callers can branch on. Failures to
 * look and failures to write go separate ways: fsErrorFromErrno answers with an FsError whatever
 * it is given, while writeIoError hands back unchanged what the operating system didn't cause. An
 * FsError passes through both as it is, so it keeps its first code and message through several
 * layers of catch. Apart from assertNotAborted, the functions return what they make and leave
 * throwing to the caller.
 */
import { FsError, type FsErrorCode } from "@quorvane-ai/kiv-fs";

const KNOWN_FAILURES: Readonly<Record<string, [code: FsErrorCode, reason: string]>> = {
  ENOENT: ["FS_NOT_FOUND", "not found"],
  ENOTDIR: ["FS_NOT_FOUND", "not a directory"],
  EISDIR: ["FS_NOT_REGULAR_FILE", "not a regular file"],
  EACCES: ["FS_PERMISSION_DENIED", "permission denied"],
  EPERM: ["FS_PERMISSION_DENIED", "permission denied"],
};

export function assertNotAborted(verb: string, signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new FsError(`${verb} aborted`, "FS_ABORTED", { cause: signal.reason });
}

/** What the file system says of a failure to look at something. */
export function fsErrorFromErrno(verb: string, displayPath: string, error: unknown): FsError {
  if (error instanceof FsError) return error;
  // An AbortError of the runtime carries no numeric errno, so without this case it would end up as
  // FS_IO_ERROR.
  if (error instanceof Error && error.name === "AbortError") {
    return new FsError(`${verb} aborted`, "FS_ABORTED", { cause: error });
  }
  // ENOENT while reading "a.txt" gives `cannot read "a.txt": not found` with FS_NOT_FOUND. A code
  // outside the table, such as EMFILE, keeps the system's own message under FS_IO_ERROR.
  const [code, reason]: [FsErrorCode, string] = KNOWN_FAILURES[codeOf(error)] ?? ["FS_IO_ERROR", messageOf(error)];
  return new FsError(`cannot ${verb} "${displayPath}": ${reason}`, code, { cause: error });
}

/** The same for a failure to write. What isn't the operating system's doing stays what it is. */
export function writeIoError(displayPath: string, error: unknown): unknown {
  if (error instanceof FsError || !isOsError(error)) return error;
  if (isPermissionError(error)) {
    return new FsError(`cannot write "${displayPath}": permission denied`, "FS_PERMISSION_DENIED", { cause: error });
  }
  return new FsError(`cannot write "${displayPath}": ${error.message}`, "FS_IO_ERROR", { cause: error });
}

export function notRegularFile(verb: string, displayPath: string, options?: ErrorOptions): FsError {
  return new FsError(`cannot ${verb} "${displayPath}": not a regular file`, "FS_NOT_REGULAR_FILE", options);
}

/**
 * Carries no cause, because this is found by comparing versions and not through a failed call.
 */
export function changedSinceRead(verb: string, displayPath: string): FsError {
  return new FsError(`cannot ${verb} "${displayPath}": file changed since it was read`, "FS_STALE_VERSION");
}

/** A file that exists was to be created. */
export function notObserved(displayPath: string, options?: ErrorOptions): FsError {
  return new FsError(`cannot overwrite existing "${displayPath}" without reading it first`, "FS_NOT_OBSERVED", options);
}

/**
 * The numeric errno is what tells a failed system call from the runtime's own errors, which have a
 * code too, such as ERR_INVALID_ARG_TYPE.
 */
export function isOsError(error: unknown): error is NodeJS.ErrnoException {
  return error instanceof Error && typeof (error as NodeJS.ErrnoException).errno === "number";
}

export function isPermissionError(error: unknown): boolean {
  return ["EACCES", "EPERM"].includes(codeOf(error));
}

/** Whether the failure says that there is nothing under a path. */
export function isMissing(error: unknown): boolean {
  return ["ENOENT", "ENOTDIR"].includes(codeOf(error));
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

function codeOf(error: unknown): string {
  return isOsError(error) ? (error.code ?? "") : "";
}
