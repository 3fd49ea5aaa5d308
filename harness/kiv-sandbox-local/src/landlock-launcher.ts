/**
 * A program: `landlock-launcher.ts [--write PATH]... [--keep DESCRIPTOR]... [--status DESCRIPTOR] -- COMMAND [ARGUMENT]...`
 *
 * Gives up the right to change files anywhere but below the given paths, and then execs the command, which can't get the
 * right back. Beside the standard streams, the command inherits the descriptors to keep, as far as they are sockets.
 *
 * The status descriptor gets the line "started" right before the exec, and the line "failed" after any failure. It is
 * closed by the exec.
 */
import { fstatSync, writeSync } from "node:fs";
import { dropCapabilities, execCommand, keepDescriptor, restrictWrites } from "./landlock-system-calls.ts";

const FAILURE_EXIT_CODE = 125;

interface LauncherArguments {
  readonly command: string[];
  readonly writable: string[];
  readonly kept: number[];
  readonly status: number | undefined;
}

let statusDescriptor: number | undefined;
try {
  const { command, writable, kept, status } = parseArguments(process.argv.slice(2));
  statusDescriptor = status;
  restrictWrites(writable);
  dropCapabilities();
  for (const descriptor of [0, 1, 2, ...kept.filter(isSocket)]) keepDescriptor(descriptor);
  restoreNodeOptions();
  report("started");
  execCommand(command);
} catch (error) {
  writeSync(2, `kiv-landlock: ${error instanceof Error ? error.message : String(error)}\n`);
  report("failed");
  process.exitCode = FAILURE_EXIT_CODE;
}

function parseArguments(args: string[]): LauncherArguments {
  const writable: string[] = [];
  const kept: number[] = [];
  let status: number | undefined;
  for (let place = 0; place < args.length; place += 2) {
    const [option, value = ""] = args.slice(place);
    if (option === "--") return { command: args.slice(place + 1), writable, kept, status };
    if (option === "--write") writable.push(value);
    else if (option === "--keep") kept.push(Number(value));
    else if (option === "--status") status = Number(value);
    else throw new Error(`unknown option ${option}`);
  }
  throw new Error("missing command after --");
}

function report(status: "started" | "failed"): void {
  if (statusDescriptor !== undefined) writeSync(statusDescriptor, `${status}\n`);
}

/** `landlockLauncher` has set it aside. */
function restoreNodeOptions(): void {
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
