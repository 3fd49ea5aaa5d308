import { getSystemErrorMessage, getSystemErrorName } from "node:util";
import { isMainThread } from "node:worker_threads";
import { loadKoffi } from "./koffi.ts";

const O_CLOEXEC = 0o2000000;
const F_SETFD = 2;
const FD_CLOEXEC = 1;
const PR_SET_DUMPABLE = 4;
const CLOSE_RANGE = 436;
const CLOSE_RANGE_CLOEXEC = 4;
const LAST_DESCRIPTOR = 0xffff_ffff;
const SIG_BLOCK = 0;
const SIG_UNBLOCK = 1;
const SIGSET_BYTES = 128;
const SIGUSR1_BIT = 1 << 9;

interface LinuxCalls {
  pipe2: (descriptors: number[], flags: number) => number;
  fcntl: (descriptor: number, command: number, ...typed: unknown[]) => number;
  prctl: (option: number, value: number, ...unused: [number, number, number]) => number;
  syscall: (number: number, ...typed: unknown[]) => number;
  sigmask: (how: number, signals: Buffer | null, previous: Buffer | null) => number;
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
    fcntl: library.func("int fcntl(int descriptor, int command, ...)") as LinuxCalls["fcntl"],
    prctl: library.func(
      "int prctl(int option, unsigned long value, unsigned long, unsigned long, unsigned long)",
    ) as LinuxCalls["prctl"],
    syscall: library.func("long syscall(long number, ...)") as LinuxCalls["syscall"],
    sigmask: library.func("int pthread_sigmask(int how, void *signals, void *previous)") as LinuxCalls["sigmask"],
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

/**
 * Sets close-on-exec on all descriptors beside the standard streams. Of those that the harness inherited, the runtime
 * does so for the first few only, and through an open directory a command could escape its sandbox.
 */
export function hideDescriptors(): void {
  const { syscall, errno } = linuxCalls();
  const range = [3, LAST_DESCRIPTOR, CLOSE_RANGE_CLOEXEC].flatMap((value) => ["uint32", value]);
  if (syscall(CLOSE_RANGE, ...range) !== 0) throw systemError(errno(), "close_range");
}

/** Sets close-on-exec, so that children don't inherit the descriptor. */
export function hideDescriptor(descriptor: number): void {
  const { fcntl, errno } = linuxCalls();
  if (fcntl(descriptor, F_SETFD, "int", FD_CLOEXEC) !== 0) throw systemError(errno(), "fcntl");
}

/**
 * Starts a child with SIGUSR1 unblocked. `--disable-sigusr1` works by blocking the signal, and the runtime resets the
 * signal mask only for the children that it spawns itself.
 */
export function withSigusr1Unblocked<Child>(fork: () => Child): Child {
  const { sigmask } = linuxCalls();
  const signals = Buffer.alloc(SIGSET_BYTES);
  sigmask(SIG_BLOCK, null, signals);
  // A worker thread can't install the handler.
  if ((signals.readUInt32LE() & SIGUSR1_BIT) === 0 || !isMainThread) return fork();
  signals.fill(0).writeUInt32LE(SIGUSR1_BIT);
  // Without a handler the signal would end the harness. It stays: threads that `fork` starts keep the signal unblocked.
  if (process.listenerCount("SIGUSR1") === 0) process.on("SIGUSR1", () => undefined);
  sigmask(SIG_UNBLOCK, signals, null);
  try {
    return fork();
  } finally {
    sigmask(SIG_BLOCK, signals, null);
  }
}

function systemError(errno: number, syscall: string): NodeJS.ErrnoException {
  const code = getSystemErrorName(-errno);
  const error = new Error(`${code}: ${getSystemErrorMessage(-errno)}, ${syscall}`);
  return Object.assign(error, { code, errno: -errno, syscall });
}
