/** Holds a process together with its descendants, as far as the platform allows. */
export interface ContainmentOwner {
  /** Reaches every process of the range. The reason is for owners that report it as the cause of the end. */
  signal(signal: "SIGTERM" | "SIGKILL", reason?: unknown): void;
  /** Resolves when no process of the range is left. */
  waitForExit(): Promise<void>;
  /** Kills the range while the harness is exiting: at once, and without ever failing. */
  terminateForHostExit(): void;
}

/** What is started: a program, or a shell in a terminal. */
export type ContainmentKind = "ordinary" | "terminal";

/** Why processes on this platform are held by nothing stronger than their group or tree. */
export function fallbackReason(platform: NodeJS.Platform, kind: ContainmentKind): string {
  if (platform === "linux") return "the current user-systemd scope or private bootstrap is unavailable";
  if (platform === "darwin") return "macOS has no supported persistent process-range owner";
  if (platform !== "win32") return `platform ${platform} has no native managed range`;
  return kind === "terminal" ? "Windows ConPTY remains outside Job containment" : "the Win32 Job runner is unavailable";
}
