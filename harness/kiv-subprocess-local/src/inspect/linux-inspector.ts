/*
 * Answers questions about Linux processes by reading their status anew on each call. It keeps no
 * process state between calls, so callers hold identities and ask again.
 */
import type { ProcessIdentity } from "./inspector.ts";
import { isQuiescent, linuxProcessIds, PROC, readLinuxProcess } from "./linux-process.ts";
import { waitsOnTerminal } from "./linux-stdin-wait.ts";
import { PosixProcessInspector } from "./posix-inspector.ts";
import { PosixProcessSnapshot } from "./process-table.ts";

/** Reads /proc. */
export class LinuxProcessInspector extends PosixProcessInspector {
  private readonly arch: string;
  private readonly proc: string;

  constructor(arch: string = process.arch, proc = PROC) {
    super();
    this.arch = arch;
    this.proc = proc;
  }

  foregroundPgid(shellPid: number): number | undefined {
    const group = readLinuxProcess(shellPid, this.proc)?.tpgid ?? 0;
    // Without a terminal the value is -1, and an unreadable process counts as 0: neither names a
    // group.
    return group > 0 ? group : undefined;
  }

  isStdinWaiting(pgid: number, shellPid: number): boolean {
    const terminal = readLinuxProcess(shellPid, this.proc)?.ttyDevice;
    if (!terminal) return false;
    return this.processes().some(
      ({ pid, pgrp }) => pgrp === pgid && waitsOnTerminal(`${this.proc}/${pid}`, terminal, this.arch),
    );
  }

  isAlive({ pid, started }: ProcessIdentity): boolean {
    const status = readLinuxProcess(pid, this.proc);
    // The start time tells a reused pid apart, and a zombie counts as ended although it can still
    // be read.
    return status?.started === started && !isQuiescent(status.state);
  }

  snapshot(): PosixProcessSnapshot {
    return new PosixProcessSnapshot(
      this.processes().map((status) => ({ ...status, quiescent: isQuiescent(status.state) })),
    );
  }

  private processes() {
    // A process may end between the listing and its reading; the empty array then drops it.
    return (linuxProcessIds(this.proc) ?? []).flatMap((pid) => readLinuxProcess(pid, this.proc) ?? []);
  }
}
