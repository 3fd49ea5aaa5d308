import { readdirSync, readFileSync } from "node:fs";

/** What Linux tells about a process in /proc/<pid>/stat. */
export interface LinuxProcessStatus {
  readonly pid: number;
  readonly parentPid: number;
  readonly pgrp: number;
  readonly session: number;
  readonly state: string;
  /** The encoded device number of its terminal; 0 without one. */
  readonly ttyDevice: number;
  /** The group in the terminal's foreground; -1 without a terminal. */
  readonly tpgid: number;
  /** Ticks from the system's start to its own, as text. */
  readonly started: string;
}

/** Where Linux tells about processes. */
export const PROC = "/proc";

/** Zombie or dead. */
const QUIESCENT_STATES = "ZXx";

export function isQuiescent(state: string | undefined): boolean {
  return state !== undefined && QUIESCENT_STATES.includes(state);
}

export function parseProcStat(text: string): LinuxProcessStatus | undefined {
  // The name between the parentheses may hold spaces and parentheses itself.
  const nameStart = text.indexOf("(");
  const nameEnd = text.lastIndexOf(")");
  if (nameStart < 1 || nameEnd < nameStart) return undefined;
  const fields = text.slice(nameEnd + 2).split(/\s+/);
  const [state = "", parentPid, pgrp, session, ttyDevice, tpgid] = fields;
  const started = fields[19];
  const numbers = [text.slice(0, nameStart), parentPid, pgrp, session, ttyDevice, tpgid].map(Number);
  if (!numbers.every(Number.isSafeInteger) || state.length !== 1 || !started) return undefined;
  const [pid = 0, parent = 0, group = 0, sessionId = 0, device = 0, foreground = 0] = numbers;
  return {
    pid,
    parentPid: parent,
    pgrp: group,
    session: sessionId,
    state,
    ttyDevice: device,
    tpgid: foreground,
    started,
  };
}

export function readLinuxProcess(pid: number, proc = PROC): LinuxProcessStatus | undefined {
  try {
    return parseProcStat(readFileSync(`${proc}/${pid}/stat`, "latin1"));
  } catch {
    // It has ended, or is hidden from this user.
    return undefined;
  }
}

/** The ids of all processes; nothing when they are hidden. */
export function linuxProcessIds(proc = PROC): number[] | undefined {
  try {
    return readdirSync(proc)
      .filter((name) => /^\d+$/.test(name))
      .map(Number);
  } catch {
    return undefined;
  }
}

/** A member of the group that still runs; false when all its members have ended; nothing when it has none. */
export function linuxProcessGroupLiveMember(
  groupId: number,
  knownMember?: number,
  proc = PROC,
): number | false | undefined {
  const isLive = (pid: number): boolean | undefined => {
    const status = readLinuxProcess(pid, proc);
    return status?.pgrp === groupId ? !isQuiescent(status.state) : undefined;
  };
  if (knownMember !== undefined && isLive(knownMember)) return knownMember;
  let found: false | undefined;
  for (const pid of linuxProcessIds(proc) ?? []) {
    const live = isLive(pid);
    if (live) return pid;
    if (live === false) found = false;
  }
  return found;
}
