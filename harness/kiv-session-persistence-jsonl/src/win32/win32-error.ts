import { constants } from "node:os";

export const ERROR_SHARING_VIOLATION = 32;

const CODES = new Map([
  [2, "ENOENT"],
  [3, "ENOENT"],
  [5, "EACCES"],
  [17, "EXDEV"],
  [ERROR_SHARING_VIOLATION, "EBUSY"],
  [80, "EEXIST"],
  [123, "EINVAL"],
  [183, "EEXIST"],
]);

export interface Win32Error extends NodeJS.ErrnoException {
  readonly win32Code: number;
  readonly dest: string;
}

/** The failure of a Windows call, in the form in which the runtime reports those of other systems. */
export function win32Error(syscall: string, win32Code: number, path: string, dest: string): Win32Error {
  const code = CODES.get(win32Code) ?? "EIO";
  const error = new Error(`${syscall} ${code} (Win32 ${win32Code}): ${path} -> ${dest}`);
  const errno = (constants.errno as Readonly<Record<string, number>>)[code];
  return Object.assign(error, { code, errno, win32Code, syscall, path, dest });
}
