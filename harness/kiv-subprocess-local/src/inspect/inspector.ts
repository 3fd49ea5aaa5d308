/** Names a process so that a later one with the same pid never passes for it. */
export interface ProcessIdentity {
  readonly pid: number;
  /** When it started, in the platform's own format: compared, never parsed. */
  readonly started: string;
}

/** One reading of the system's process table. */
export interface ProcessSnapshot {
  /** The process and all that descends from it, each descendant before its parent. Empty when it isn't there. */
  tree(rootPid: number): ProcessIdentity[];
  session(sessionId: number): ProcessIdentity[];
  alive(identity: ProcessIdentity): boolean;
}

/** Watches and signals processes from outside. What has ended or is hidden gives no answer, never an error. */
export interface ProcessInspector {
  /** The process group in the foreground of the shell's terminal. */
  foregroundPgid(shellPid: number): number | undefined;
  /** Whether that group is blocked until somebody types. False where the platform can't tell. */
  isStdinWaiting(pgid: number, shellPid: number): boolean;
  isAlive(identity: ProcessIdentity): boolean;
  snapshot(): ProcessSnapshot;
  signalGroup(pgid: number, signal: NodeJS.Signals): void;
  /** Sends nothing when the process has ended, whoever has its pid by now. */
  signalProcess(identity: ProcessIdentity, signal: NodeJS.Signals): void;
}
