import type { ProcessIdentity } from "./inspector.ts";
import { isQuiescent, linuxProcessIds, readLinuxProcess } from "./linux-process.ts";
import { waitsOnTerminal } from "./linux-stdin-wait.ts";
import { PosixProcessInspector } from "./posix-inspector.ts";
import { PosixProcessSnapshot } from "./process-table.ts";

/** Reads /proc. */
export class LinuxProcessInspector extends PosixProcessInspector {
  private readonly arch: string;

  constructor(arch: string = process.arch) {
    super();
    this.arch = arch;
  }

  foregroundPgid(shellPid: number): number | undefined {
    const group = readLinuxProcess(shellPid)?.tpgid ?? 0;
    return group > 0 ? group : undefined;
  }

  isStdinWaiting(pgid: number, shellPid: number): boolean {
    const terminal = readLinuxProcess(shellPid)?.ttyDevice;
    if (!terminal) return false;
    return this.processes().some(({ pid, pgrp }) => pgrp === pgid && waitsOnTerminal(pid, terminal, this.arch));
  }

  isAlive({ pid, started }: ProcessIdentity): boolean {
    const status = readLinuxProcess(pid);
    return status?.started === started && !isQuiescent(status.state);
  }

  snapshot(): PosixProcessSnapshot {
    return new PosixProcessSnapshot(
      this.processes().map((status) => ({ ...status, quiescent: isQuiescent(status.state) })),
    );
  }

  private processes() {
    return (linuxProcessIds() ?? []).flatMap((pid) => readLinuxProcess(pid) ?? []);
  }
}
