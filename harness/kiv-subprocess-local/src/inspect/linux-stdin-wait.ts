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

/** Whether a thread of the process is blocked until something is typed into the terminal. */
export function waitsOnTerminal(pid: number, terminal: number, arch: string): boolean {
  const table = SYSCALLS[arch];
  if (!table) return false;
  return threadsOf(pid).some((thread) => {
    const syscall = readSyscall(pid, thread);
    return syscall && waitsOnStdin(pid, syscall, table) && stdinIs(terminal, pid, thread);
  });
}

function threadsOf(pid: number): string[] {
  return attempt(() => readdirSync(`/proc/${pid}/task`)) ?? [];
}

/** The call a thread is blocked in: its number, then its arguments. */
function readSyscall(pid: number, thread: string): number[] | undefined {
  const text = attempt(() => readFileSync(`/proc/${pid}/task/${thread}/syscall`, "latin1").trim());
  if (!text || text === "running" || text.startsWith("-1 ")) return undefined;
  const values = text.split(" ").slice(0, 7).map(Number);
  return values.every(Number.isSafeInteger) ? values : undefined;
}

function waitsOnStdin(pid: number, [call, first = 0, second = 0, third = 0]: number[], table: SyscallTable): boolean {
  switch (call) {
    case table.read:
      return first === 0;
    case table.select:
    case table.pselect:
      return first >= 1 && fdSetHasStdin(pid, second);
    case table.poll:
    case table.ppoll:
      return pollHasStdin(pid, first, second);
    case table.epollWait:
    case table.epollPwait:
      return third >= 1 && epollHasStdin(pid, first);
    default:
      return false;
  }
}

function fdSetHasStdin(pid: number, address: number): boolean {
  const [firstByte = 0] = readMemory(pid, address, 1) ?? [];
  return (firstByte & 1) === 1;
}

function pollHasStdin(pid: number, address: number, count: number): boolean {
  const entries = readMemory(pid, address, Math.min(count, MOST_POLL_ENTRIES) * POLL_ENTRY_BYTES);
  for (let at = 0; entries && at + POLL_ENTRY_BYTES <= entries.length; at += POLL_ENTRY_BYTES) {
    if (entries.readInt32LE(at) === 0 && entries.readInt16LE(at + 4) & POLLIN) return true;
  }
  return false;
}

function epollHasStdin(pid: number, descriptor: number): boolean {
  const watched = attempt(() => readFileSync(`/proc/${pid}/fdinfo/${descriptor}`, "latin1"));
  return /^tfd:\s*0\s/m.test(watched ?? "");
}

function readMemory(pid: number, address: number, length: number): Buffer | undefined {
  if (address === 0 || length <= 0) return undefined;
  return attempt(() => {
    const memory = openSync(`/proc/${pid}/mem`, "r");
    try {
      const bytes = Buffer.alloc(length);
      return bytes.subarray(0, readSync(memory, bytes, 0, length, address));
    } finally {
      closeSync(memory);
    }
  });
}

function stdinIs(terminal: number, pid: number, thread: string): boolean {
  const stdin = `/proc/${pid}/task/${thread}/fd/0`;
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
