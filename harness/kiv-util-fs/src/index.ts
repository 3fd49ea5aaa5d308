export { ensureDirectory, syncDirectory } from "./directory.ts";
export {
  acquireFileLock,
  type FileLock,
  FileLockError,
  type FileLockOptions,
  StandingFileLock,
  withFileLock,
} from "./file-lock.ts";
export { openRealPath } from "./open-real-path.ts";
export { realPathOf } from "./real-path.ts";
export { watchFile, type WatchFileOptions } from "./watch-file.ts";
export { writeFileAtomic, type WriteOptions } from "./write-file-atomic.ts";
export { writeFileAtomicSync } from "./write-file-atomic-sync.ts";
