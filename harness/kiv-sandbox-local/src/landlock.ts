import type { SandboxMode } from "@quorvane-ai/kiv-sandbox-policy";
import { SUBPROCESS_CONTROL_FD } from "@quorvane-ai/kiv-subprocess";
import { fileURLToPath } from "node:url";

/** Devices that hold nothing. All others, such as disks, stay as they are. */
const HARMLESS_DEVICES = ["null", "zero", "full", "random", "urandom", "tty", "ptmx", "pts"].map(
  (name) => `/dev/${name}`,
);

/** Many programs can't do without them. Landlock can't give a command its own. */
const TEMPORARY_DIRECTORIES = ["/tmp", "/dev/shm"];

/**
 * NODE_OPTIONS is meant for the command, and may load files of the workspace, which the launcher would run before it is
 * confined. So it passes through the launcher as KIV_NODE_OPTIONS.
 */
const SET_OPTIONS_ASIDE = 'export KIV_NODE_OPTIONS="$NODE_OPTIONS"; unset NODE_OPTIONS; exec "$0" "$@"';

/** Starts the program that confines itself and then execs the command. */
export function landlockLauncher(): string[] {
  const launcher = fileURLToPath(new URL("./landlock-launcher.ts", import.meta.url));
  // Another confined command could otherwise open the launcher's debugger before the launcher has confined itself.
  return ["/bin/sh", "-c", SET_OPTIONS_ASIDE, process.execPath, "--disable-sigusr1", launcher];
}

export function landlockProfileArgs(mode: SandboxMode, writableRoots: readonly string[]): string[] {
  const writable = [...HARMLESS_DEVICES, ...(mode === "read-only" ? [] : [...TEMPORARY_DIRECTORIES, ...writableRoots])];
  return ["--keep", String(SUBPROCESS_CONTROL_FD), ...writable.flatMap((path) => ["--write", path])];
}
