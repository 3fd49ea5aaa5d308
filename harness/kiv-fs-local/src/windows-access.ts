/*
 * Copies the access list of one Windows file to another by calling advapi32 and kernel32 through
 * koffi. The descriptor is read into a buffer, and the same bytes are handed to the setter. A call
 * that answers 0 is turned into an error with a Node-style code, taken from GetLastError. The
 * libraries are loaded on first use and kept in `bound`, unless the caller passes its own
 * functions.
 */
import { win32 } from "node:path";
import { loadKoffi } from "./koffi.ts";

const DACL_SECURITY_INFORMATION = 4;

/** The names that other platforms have for what commonly goes wrong. */
const ERROR_NAMES: Readonly<Record<number, string>> = {
  2: "ENOENT",
  3: "ENOENT",
  5: "EACCES",
  19: "EROFS",
  32: "EBUSY",
  33: "EBUSY",
  87: "EINVAL",
  112: "ENOSPC",
  123: "EINVAL",
  1314: "EPERM",
};

/** The system's functions for access-control lists. Those that can fail answer 0 then. */
export interface FileSecurityFunctions {
  GetFileSecurityW(path: string, kind: number, buffer: Buffer | null, length: number, needed: [number]): number;
  SetFileSecurityW(path: string, kind: number, descriptor: Buffer): number;
  GetLastError(): number;
}

/** Gives a file the access-control list of another. */
export function copyWindowsAccess(from: string, to: string, system: FileSecurityFunctions = systemFunctions()): void {
  const descriptor = readFileDaclWin32(from, system);
  // `C:\w\new` becomes `\\?\C:\w\new` for the call, while an error names the path as the caller
  // gave it.
  const path = win32.toNamespacedPath(to);
  if (!system.SetFileSecurityW(path, DACL_SECURITY_INFORMATION, descriptor)) {
    throw win32Error("SetFileSecurityW", system.GetLastError(), to);
  }
}

function readFileDaclWin32(file: string, system: FileSecurityFunctions): Buffer {
  const path = win32.toNamespacedPath(file);
  const needed: [number] = [0];
  // Without a buffer the call fails, and tells how large one has to be.
  system.GetFileSecurityW(path, DACL_SECURITY_INFORMATION, null, 0, needed);
  const buffer = Buffer.alloc(needed[0]);
  // The size stays 0 when the first call failed for another reason, such as a missing file. The
  // second call is left out then, so GetLastError still tells of the first.
  if (buffer.length === 0 || !system.GetFileSecurityW(path, DACL_SECURITY_INFORMATION, buffer, buffer.length, needed)) {
    throw win32Error("GetFileSecurityW", system.GetLastError(), file);
  }
  return buffer.subarray(0, needed[0]);
}

function win32Error(syscall: string, win32Code: number, path: string): NodeJS.ErrnoException {
  // Win32 error 5 becomes EACCES. A number without an entry becomes UNKNOWN and stays readable in
  // `errno` and `win32Code`.
  const code = ERROR_NAMES[win32Code] ?? "UNKNOWN";
  const error = new Error(`${syscall} ${code} (Win32 ${win32Code}): ${path}`);
  return Object.assign(error, { code, errno: win32Code, syscall, path, win32Code });
}

let bound: FileSecurityFunctions | undefined;

function systemFunctions(): FileSecurityFunctions {
  if (bound) return bound;
  const { load } = loadKoffi();
  const advapi = load("advapi32.dll");
  const kernel = load("kernel32.dll");
  bound = {
    GetFileSecurityW: advapi.func(
      "int __stdcall GetFileSecurityW(str16 path, uint32_t kind, void *buffer, uint32_t length, _Out_ uint32_t *needed)",
    ),
    SetFileSecurityW: advapi.func("int __stdcall SetFileSecurityW(str16 path, uint32_t kind, void *descriptor)"),
    GetLastError: kernel.func("uint32_t __stdcall GetLastError()"),
  };
  return bound;
}
