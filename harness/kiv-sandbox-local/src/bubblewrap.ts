import type { SandboxMode } from "@quorvane-ai/kiv-sandbox-policy";

/** Everything is there to be read. What is writable is put over it, as is a private /tmp. */
export function bwrapProfileArgs(mode: SandboxMode, writableRoots: readonly string[]): string[] {
  const profile = ["--ro-bind", "/", "/", "--dev", "/dev", "--unshare-pid", "--proc", "/proc", "--die-with-parent"];
  if (mode === "read-only") return profile;
  return [...profile, "--tmpfs", "/tmp", ...writableRoots.flatMap((root) => ["--bind", root, root])];
}
