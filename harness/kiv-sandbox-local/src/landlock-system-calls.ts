import { closeSync, fstatSync, openSync } from "node:fs";
import { getSystemErrorMessage } from "node:util";
import koffi from "koffi";
import { KEPT_CAPABILITIES } from "./capabilities.ts";

const LANDLOCK_CREATE_RULESET = 444;
const LANDLOCK_ADD_RULE = 445;
const LANDLOCK_RESTRICT_SELF = 446;
const ASK_VERSION = 1;
const RULE_PATH_BENEATH = 1;

const WRITE_FILE = 1n << 1n;
const TRUNCATE = 1n << 14n;
/** Removing and making entries of all kinds: bits 4 to 12. */
const CHANGE_DIRECTORY = 0x1ff0n;
/** Moving and linking files from one directory to another. */
const REFER = 1n << 13n;

const PR_SET_NO_NEW_PRIVS = 38;
const CAPABILITY_VERSION = 0x20080522;
const O_PATH = 0o10000000;
const F_SETFD = 2;
const SIGPIPE = 13;
const SIG_SETMASK = 2;
const SIGSET_BYTES = 128;

type CapabilityCall = (header: Buffer, sets: Buffer) => number;

const library = koffi.load(null);
const syscall = library.func("long syscall(long number, ...)") as (number: number, ...typed: unknown[]) => number;
const prctl = library.func("int prctl(int option, ...)") as (option: number, ...typed: unknown[]) => number;
const fcntl = library.func("int fcntl(int descriptor, int command, ...)") as (
  descriptor: number,
  command: number,
  ...typed: unknown[]
) => number;
const capget = library.func("int capget(void *header, void *sets)") as CapabilityCall;
const capset = library.func("int capset(void *header, void *sets)") as CapabilityCall;
const signal = library.func("void *signal(int number, void *handler)") as (number: number, handler: null) => unknown;
const sigmask = library.func("int pthread_sigmask(int how, void *signals, void *previous)") as (
  how: number,
  signals: Buffer,
  previous: null,
) => number;
const execvp = library.func("int execvp(const char *file, const char **argv)") as (
  file: string,
  argv: (string | null)[],
) => number;

/** From now on, this process and its descendants change files only at and below the given paths. Missing ones are skipped. */
export function restrictWrites(writable: readonly string[]): void {
  const version = checked(
    "Landlock is unavailable",
    syscall(LANDLOCK_CREATE_RULESET, "void *", null, "size_t", 0, "uint32", ASK_VERSION),
  );
  const handled = WRITE_FILE | CHANGE_DIRECTORY | (version >= 2 ? REFER : 0n) | (version >= 3 ? TRUNCATE : 0n);
  const attributes = Buffer.alloc(8);
  attributes.writeBigUInt64LE(handled);
  const ruleset = checked(
    "landlock_create_ruleset",
    syscall(LANDLOCK_CREATE_RULESET, "void *", attributes, "size_t", attributes.length, "uint32", 0),
  );
  for (const path of writable) allow(ruleset, path, handled);
  checked("prctl", prctl(PR_SET_NO_NEW_PRIVS, ...[1, 0, 0, 0].flatMap((value) => ["unsigned long", value])));
  checked("landlock_restrict_self", syscall(LANDLOCK_RESTRICT_SELF, "int", ruleset, "uint32", 0));
}

/** Drops the capabilities of root with which a command could get around the restriction. Other users have none. */
export function dropCapabilities(): void {
  const header = Buffer.alloc(8);
  header.writeUInt32LE(CAPABILITY_VERSION);
  // The effective, permitted and inheritable sets: three words for the first 32 capabilities, and three for the others.
  const sets = Buffer.alloc(24);
  checked("capget", capget(header, sets));
  const kept = Object.values(KEPT_CAPABILITIES).reduce<number>((bits, capability) => bits | (1 << capability), 0);
  for (const place of [0, 4, 8]) sets.writeUInt32LE(sets.readUInt32LE(place) & kept, place);
  sets.fill(0, 12);
  checked("capset", capset(header, sets));
}

function allow(ruleset: number, path: string, handled: bigint): void {
  const descriptor = openPath(path);
  if (descriptor === undefined) return;
  const access = fstatSync(descriptor).isDirectory() ? handled : handled & (WRITE_FILE | TRUNCATE);
  const rule = Buffer.alloc(12);
  rule.writeBigUInt64LE(access);
  rule.writeInt32LE(descriptor, 8);
  checked(
    `landlock_add_rule for ${path}`,
    syscall(LANDLOCK_ADD_RULE, "int", ruleset, "int", RULE_PATH_BENEATH, "void *", rule, "uint32", 0),
  );
  closeSync(descriptor);
}

function openPath(path: string): number | undefined {
  try {
    return openSync(path, O_PATH);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw error;
  }
}

/** The runtime sets close-on-exec on the descriptors that it finds at its start. */
export function keepDescriptor(descriptor: number): void {
  fcntl(descriptor, F_SETFD, "int", 0);
}

/** Puts the command in the place of this process. Returns only by failing. */
export function execCommand(command: readonly string[]): never {
  const [program = ""] = command;
  // The runtime ignores SIGPIPE and blocks SIGUSR1, and the command would inherit both.
  signal(SIGPIPE, null);
  sigmask(SIG_SETMASK, Buffer.alloc(SIGSET_BYTES), null);
  checked(`cannot start ${program}`, execvp(program, [...command, null]));
  throw new Error(`cannot start ${program}`);
}

function checked(what: string, result: number): number {
  if (result < 0) throw new Error(`${what}: ${getSystemErrorMessage(-koffi.errno())}`);
  return result;
}
