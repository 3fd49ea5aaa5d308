import type { SandboxMode } from "@quorvane-ai/kiv-sandbox-policy";
import { tmpdir } from "node:os";
import { KEPT_CAPABILITIES } from "./superuser.ts";

/** Everything is there to be read. What is writable is put over it, as is a private /tmp. */
export function bwrapProfileArgs(
  mode: SandboxMode,
  writableRoots: readonly string[],
  isSuperuser = process.getuid?.() === 0,
): string[] {
  const profile = ["--ro-bind", "/", "/", "--dev", "/dev", "--unshare-pid", "--proc", "/proc", "--die-with-parent"];
  if (mode !== "read-only") {
    profile.push("--tmpfs", "/tmp", ...writableRoots.flatMap((root) => ["--bind", root, root]));
  }
  return isSuperuser ? [...profile, ...powerlessArgs()] : profile;
}

/** Bubblewrap leaves the superuser all powers, and the settings of the system's kernel writable. */
function powerlessArgs(): string[] {
  const kept = Object.keys(KEPT_CAPABILITIES).flatMap((capability) => ["--cap-add", capability]);
  return ["--ro-bind", "/proc/sys", "/proc/sys", "--cap-drop", "ALL", ...kept];
}

/** What a command expects to find: the directory it starts in, and the one for temporary files in the private /tmp. */
export function bwrapPlaceArgs(mode: SandboxMode, cwd: string | undefined, temporary = tmpdir()): string[] {
  return [
    ...(mode !== "read-only" && temporary.startsWith("/tmp/") ? ["--dir", temporary] : []),
    // Without being told, bubblewrap goes to the home directory when it can't go to the current one.
    ...(cwd === undefined ? [] : ["--chdir", cwd]),
  ];
}
