import { getSystemErrorMessage, getSystemErrorName } from "node:util";
import { loadKoffi } from "./koffi.ts";

const O_CLOEXEC = 0o2000000;
const PR_SET_DUMPABLE = 4;

interface LinuxCalls {
  pipe2: (descriptors: number[], flags: number) => number;
  prctl: (option: number, value: number, ...unused: [number, number, number]) => number;
  errno: () => number;
}

let calls: LinuxCalls | undefined;

/** Binds the system calls once. Throws where the C library can't be reached. */
function linuxCalls(): LinuxCalls {
  if (calls) return calls;
  const koffi = loadKoffi();
  const library = koffi.load(null);
  calls = {
    pipe2: library.func("int pipe2(_Out_ int *descriptors, int flags)") as LinuxCalls["pipe2"],
    prctl: library.func(
      "int prctl(int option, unsigned long value, unsigned long, unsigned long, unsigned long)",
    ) as LinuxCalls["prctl"],
    errno: () => koffi.errno(),
  };
  return calls;
}

export interface LinuxPipe {
  readonly readEnd: number;
  readonly writeEnd: number;
}

/** A pipe that no child inherits by accident. */
export function openLinuxPipe(): LinuxPipe {
  const { pipe2, errno } = linuxCalls();
  const ends: [number, number] = [-1, -1];
  if (pipe2(ends, O_CLOEXEC) !== 0) throw systemError(errno(), "pipe2");
  return { readEnd: ends[0], writeEnd: ends[1] };
}

/**
 * Closes this process's files below /proc to other processes of the user. One of them holds the environment that the
 * process was started with, whatever has been deleted since.
 */
export function hideProcessMemory(): void {
  const { prctl, errno } = linuxCalls();
  if (prctl(PR_SET_DUMPABLE, 0, 0, 0, 0) !== 0) throw systemError(errno(), "prctl");
}

function systemError(errno: number, syscall: string): NodeJS.ErrnoException {
  const code = getSystemErrorName(-errno);
  const error = new Error(`${code}: ${getSystemErrorMessage(-errno)}, ${syscall}`);
  return Object.assign(error, { code, errno: -errno, syscall });
}
