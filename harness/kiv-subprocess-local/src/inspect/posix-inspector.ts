import type { ProcessIdentity, ProcessInspector, ProcessSnapshot } from "./inspector.ts";

export abstract class PosixProcessInspector implements ProcessInspector {
  abstract foregroundPgid(shellPid: number): number | undefined;
  abstract isStdinWaiting(pgid: number, shellPid: number): boolean;
  abstract isAlive(identity: ProcessIdentity): boolean;
  abstract snapshot(): ProcessSnapshot;

  signalGroup(pgid: number, signal: NodeJS.Signals): void {
    process.kill(-pgid, signal);
  }

  signalProcess(identity: ProcessIdentity, signal: NodeJS.Signals): void {
    if (!this.isAlive(identity)) return;
    try {
      process.kill(identity.pid, signal);
    } catch (error) {
      // It may end between the two calls. One that runs as another user shows as a survivor, and mustn't spare the rest.
      const { code } = error as NodeJS.ErrnoException;
      if (code !== "ESRCH" && code !== "EPERM") throw error;
    }
  }
}
