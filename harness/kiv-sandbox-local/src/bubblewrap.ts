import type { SandboxMode } from "@quorvane-ai/kiv-sandbox-policy";
import { spillDirectory } from "@quorvane-ai/kiv-subprocess";
import { existsSync } from "node:fs";
import { tmpdir } from "node:os";
import { KEPT_CAPABILITIES } from "./capabilities.ts";

const USUAL_PLACE = "/usr/bin/bwrap";
const PLACES = ["/usr/local/bin/bwrap", USUAL_PLACE, "/run/current-system/sw/bin/bwrap"];

/** Not looked for on the PATH: that often names a directory of the workspace, where a command could put its own. */
export function bwrapProgram(): string {
  return PLACES.find((path) => existsSync(path)) ?? USUAL_PLACE;
}

/** The whole tree is mounted read-only. The writable roots and a private /tmp are mounted over it. */
export function bwrapProfileArgs(
  mode: SandboxMode,
  writableRoots: readonly string[],
  isSuperuser = process.getuid?.() === 0,
): string[] {
  const profile = ["--ro-bind", "/", "/", "--dev", "/dev", "--unshare-pid", "--proc", "/proc", "--die-with-parent"];
  if (mode !== "read-only") {
    profile.push("--tmpfs", "/tmp", ...writableRoots.flatMap((root) => ["--bind", root, root]));
    // Binding / has covered both with the host's, mounted so that no device can be opened.
    if (writableRoots.includes("/")) profile.push("--dev", "/dev", "--proc", "/proc");
  }
  return isSuperuser ? [...profile, ...capabilityArgs()] : profile;
}

/** Bubblewrap leaves root all its capabilities, and the kernel's settings in /proc/sys writable. */
function capabilityArgs(): string[] {
  const kept = Object.keys(KEPT_CAPABILITIES).flatMap((capability) => ["--cap-add", capability]);
  return ["--ro-bind", "/proc/sys", "/proc/sys", "--cap-drop", "ALL", ...kept];
}

/**
 * What a command expects to find: the directory it starts in and, though /tmp is its own, the one for temporary files and
 * the output of earlier commands.
 */
export function bwrapPlaceArgs(mode: SandboxMode, cwd: string | undefined): string[] {
  const isHidden = (path: string): boolean => mode !== "read-only" && path.startsWith("/tmp/");
  const temporary = tmpdir();
  const spills = spillDirectory();
  return [
    ...(isHidden(temporary) ? ["--dir", temporary] : []),
    ...(isHidden(spills) ? ["--ro-bind-try", spills, spills] : []),
    // Without being told, bubblewrap goes to the home directory when it can't go to the current one.
    ...(cwd === undefined ? [] : ["--chdir", cwd]),
  ];
}
