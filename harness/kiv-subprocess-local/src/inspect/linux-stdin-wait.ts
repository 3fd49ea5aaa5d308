import { closeSync, openSync, readdirSync, readFileSync, readlinkSync, readSync, statSync } from "node:fs";

/** The numbers of the system calls that can wait for input. Some architectures lack the older ones. */
interface SyscallTable {
  readonly read: number;
  readonly select?: number;
  readonly pselect: number;
  readonly poll?: number;
  readonly ppoll: number;
  readonly epollWait?: number;
  readonly epollPwait: number;
}

const GENERIC: SyscallTable = { read: 63, pselect: 72, ppoll: 73, epollPwait: 22 };

const SYSCALLS: Readonly<Record<string, SyscallTable>> = {
  x64: { read: 0, select: 23, pselect: 270, poll: 7, ppoll: 271, epollWait: 232, epollPwait: 281 },
  arm64: GENERIC,
  riscv64: GENERIC,
};

const POLL_ENTRY_BYTES = 8;
const MOST_POLL_ENTRIES = 1024;
const POLLIN = 1;

/**
 * Whether a thread of the process is blocked until something is typed into the terminal. The process is named by its
 * directory below /proc.
 */
export function waitsOnTerminal(directory: string, terminal: number, arch: string): boolean {
  const table = SYSCALLS[arch];
  if (!table) return false;
  return threadsOf(directory).some((thread) => {
    const syscall = readSyscall(thread);
    return syscall && syscallWaitsOnStdin(directory, syscall, table) && stdinIs(terminal, thread);
  });
}

function threadsOf(directory: string): string[] {
  return (attempt(() => readdirSync(`${directory}/task`)) ?? []).map((thread) => `${directory}/task/${thread}`);
}

/**
 * The call a thread is blocked in: its number, then six registers. Those that the call has no argument for hold what was
 * left in them, also numbers too large to be exact.
 */
function readSyscall(thread: string): number[] | undefined {
  const text = attempt(() => readFileSync(`${thread}/syscall`, "latin1").trim());
  if (!text || text === "running" || text.startsWith("-1 ")) return undefined;
  return text.split(" ").slice(0, 7).map(Number);
}

function syscallWaitsOnStdin(
  directory: string,
  [call, first = 0, second = 0, third = 0]: number[],
  table: SyscallTable,
): boolean {
  switch (call) {
    case table.read:
      return first === 0;
    case table.select:
    case table.pselect:
      return first >= 1 && fdSetHasStdin(directory, second);
    case table.poll:
    case table.ppoll:
      return pollHasStdin(directory, first, second);
    case table.epollWait:
    case table.epollPwait:
      return third >= 1 && epollHasStdin(directory, first);
    default:
      return false;
  }
}

function fdSetHasStdin(directory: string, address: number): boolean {
  const [firstByte = 0] = readMemory(directory, address, 1) ?? [];
  return (firstByte & 1) === 1;
}

function pollHasStdin(directory: string, address: number, count: number): boolean {
  const entries = readMemory(directory, address, Math.min(count, MOST_POLL_ENTRIES) * POLL_ENTRY_BYTES);
  for (let at = 0; entries && at + POLL_ENTRY_BYTES <= entries.length; at += POLL_ENTRY_BYTES) {
    if (entries.readInt32LE(at) === 0 && entries.readInt16LE(at + 4) & POLLIN) return true;
  }
  return false;
}

function epollHasStdin(directory: string, descriptor: number): boolean {
  const watched = attempt(() => readFileSync(`${directory}/fdinfo/${descriptor}`, "latin1"));
  return /^tfd:\s*0\s/m.test(watched ?? "");
}

function readMemory(directory: string, address: number, length: number): Buffer | undefined {
  if (address === 0 || length <= 0) return undefined;
  return attempt(() => {
    const memory = openSync(`${directory}/mem`, "r");
    try {
      const bytes = Buffer.alloc(length);
      return bytes.subarray(0, readSync(memory, bytes, 0, length, address));
    } finally {
      closeSync(memory);
    }
  });
}

function stdinIs(terminal: number, thread: string): boolean {
  const stdin = `${thread}/fd/0`;
  return (
    attempt(() => {
      if (readlinkSync(stdin) === "/dev/tty") return true;
      const file = statSync(stdin);
      // Both numbers are written the same way for every terminal that Linux makes.
      return file.isCharacterDevice() && file.rdev === terminal;
    }) ?? false
  );
}

/** A process may end, or be another user's, at any moment of its inspection. */
function attempt<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
