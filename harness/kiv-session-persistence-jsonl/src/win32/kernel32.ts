/*
 * Binds a few functions of kernel32.dll through koffi, once per process and only when first asked
 * for. The file moves and the semaphore lock take the result as a default argument, so a caller
 * can pass its own implementation instead.
 */
import { createLazyRequire } from "@quorvane-ai/kiv-lazy-require";
import type * as Koffi from "koffi";

const loadKoffi = createLazyRequire<typeof Koffi>("koffi", import.meta.url);

/** The calls of the Windows kernel that the runtime doesn't offer. */
export interface Kernel32 {
  MoveFileExW(source: string, target: string, flags: number): number;
  CreateSemaphoreW(security: null, initialCount: number, maximumCount: number, name: string): number;
  WaitForSingleObject(handle: number, milliseconds: number): number;
  ReleaseSemaphore(handle: number, count: number, previousCount: null): number;
  CloseHandle(handle: number): number;
  /**
   * Tells of the latest failure only, so read it before the next call, as the semaphore lock does
   * before it closes the handle.
   */
  GetLastError(): number;
}

/**
 * The key type makes the compiler demand a prototype for each method of the interface; the
 * signatures themselves must be matched by hand.
 */
const PROTOTYPES: Readonly<Record<keyof Kernel32, string>> = {
  MoveFileExW: "int __stdcall MoveFileExW(str16 source, str16 target, uint32 flags)",
  CreateSemaphoreW: "intptr_t __stdcall CreateSemaphoreW(void *security, int32 initial, int32 maximum, str16 name)",
  WaitForSingleObject: "uint32 __stdcall WaitForSingleObject(intptr_t handle, uint32 milliseconds)",
  ReleaseSemaphore: "int __stdcall ReleaseSemaphore(intptr_t handle, int32 count, void *previous)",
  CloseHandle: "int __stdcall CloseHandle(intptr_t handle)",
  GetLastError: "uint32 __stdcall GetLastError()",
};

let bound: Kernel32 | undefined;

export function kernel32(): Kernel32 {
  if (bound === undefined) {
    const library = loadKoffi().load("kernel32.dll");
    const calls = Object.entries(PROTOTYPES).map(([name, prototype]) => [name, library.func(prototype)]);
    // Assigned last, so a failed load or binding leaves it unset and the next call tries again.
    bound = Object.fromEntries(calls) as Kernel32;
  }
  return bound;
}
