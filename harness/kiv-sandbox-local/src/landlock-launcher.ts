/**
 * A program: `landlock-launcher.ts [--write PATH]... [--keep DESCRIPTOR]... -- COMMAND [ARGUMENT]...`
 *
 * Beside the standard streams, the command gets the descriptors to keep, as far as they are sockets.
 *
 * Takes from itself the right to change files anywhere but below the given paths, and then becomes the command, which
 * can't get the right back.
 */
import { fstatSync, writeSync } from "node:fs";
import { becomeCommand, dropPowers, keepDescriptor, restrictWrites } from "./landlock-system-calls.ts";

const FAILURE_EXIT_CODE = 125;

try {
  const { command, writable, kept } = parseArguments(process.argv.slice(2));
  restrictWrites(writable);
  dropPowers();
  for (const descriptor of [0, 1, 2, ...kept.filter(isSocket)]) keepDescriptor(descriptor);
  restoreRuntimeOptions();
  becomeCommand(command);
} catch (error) {
  writeSync(2, `kiv-landlock: ${error instanceof Error ? error.message : String(error)}\n`);
  process.exitCode = FAILURE_EXIT_CODE;
}

function parseArguments(args: string[]): { command: string[]; writable: string[]; kept: number[] } {
  const writable: string[] = [];
  const kept: number[] = [];
  for (let place = 0; place < args.length; place += 2) {
    const [option, value = ""] = args.slice(place);
    if (option === "--") return { command: args.slice(place + 1), writable, kept };
    if (option === "--write") writable.push(value);
    else if (option === "--keep") kept.push(Number(value));
    else throw new Error(`unknown option ${option}`);
  }
  throw new Error("missing command after --");
}

/** Whoever starts this program sets them aside. */
function restoreRuntimeOptions(): void {
  const options = process.env["KIV_NODE_OPTIONS"];
  delete process.env["KIV_NODE_OPTIONS"];
  if (options) process.env["NODE_OPTIONS"] = options;
}

/** Under the number of a descriptor that wasn't handed over, the runtime may have opened something of its own. */
function isSocket(descriptor: number): boolean {
  try {
    return fstatSync(descriptor).isSocket();
  } catch {
    return false;
  }
}
