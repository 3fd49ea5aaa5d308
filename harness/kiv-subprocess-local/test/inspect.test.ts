/*
 * Exercises the code that finds and identifies processes on Linux, macOS and Windows, with
 * prepared answers in place of the system's own. Linux reads a temporary directory laid out like
 * /proc, macOS gets the text of ps, and Windows gets plain functions for its kernel calls. From
 * these come process records, trees with descendants first, and the decision whether a pid still
 * means the process seen earlier. That last question also governs ProcessTreeOwner, which stops
 * sending signals once its root has ended.
 */
import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import { LinuxProcessInspector } from "../src/inspect/linux-inspector.ts";
import { linuxProcessGroupLiveMember, parseProcStat } from "../src/inspect/linux-process.ts";
import { MacProcessInspector } from "../src/inspect/mac-inspector.ts";
import { processTree } from "../src/inspect/process-table.ts";
import { WindowsProcessInspector } from "../src/inspect/windows-inspector.ts";
import {
  declareProcessStructures,
  type Kernel32,
  snapshotWindowsProcesses,
  windowsProcessState,
} from "../src/inspect/windows-processes.ts";
import { ProcessTreeOwner } from "../src/process-tree.ts";

test("a Linux status line is read whatever the program is called, or not at all", () => {
  // The fields that follow the session. They are found by position: the first two become ttyDevice
  // 0 and tpgid -1, and the last but one becomes started, kept as text.
  const after = "0 -1 4194304 0 0 0 0 0 0 0 0 20 0 1 0 98765 1000";
  // The name here is "a) (b", so it reaches to the last closing parenthesis. Stopping at the first
  // one would take (b) for the state.
  assert.deepEqual(parseProcStat(`12 (a) (b) S 1 12 11 ${after}`), {
    pid: 12,
    parentPid: 1,
    pgrp: 12,
    session: 11,
    state: "S",
    ttyDevice: 0,
    tpgid: -1,
    started: "98765",
  });
  // In turn: nothing at all, a name without parentheses, a parent that is no number, a state of
  // two letters, and a line that stops before the start time. Each gives undefined rather than a
  // half-filled record.
  for (const line of [
    "",
    "12 a S 1 12 11",
    `12 (a) S 1 x 11 ${after}`,
    `12 (a) SS 1 12 11 ${after}`,
    "12 (a) S 1 12 11 0 -1",
  ]) {
    assert.equal(parseProcStat(line), undefined, line);
  }
});

/** Files as /proc has them, for processes of these states and groups. Each has a terminal as its standard input. */
function linuxProcesses(t: TestContext, processes: Record<number, [state: string, group: number]>): string {
  const proc = mkdtempSync(join(tmpdir(), "kiv-proc-"));
  t.after(() => rmSync(proc, { recursive: true }));
  for (const [pid, [state, group]] of Object.entries(processes)) {
    // The main thread of a Linux process has the pid as its own id, hence the same number twice in
    // the path.
    mkdirSync(join(proc, pid, "task", pid, "fd"), { recursive: true });
    symlinkSync("/dev/tty", join(proc, pid, "task", pid, "fd", "0"));
    const after = "4194304 0 0 0 0 0 0 0 0 20 0 1 0 0 98765 1000";
    // Parent 1, session 7, terminal 34816 and foreground group 7 are the same for every process;
    // only pid, state and group differ.
    writeFileSync(join(proc, pid, "stat"), `${pid} (cat) ${state} 1 ${group} 7 34816 7 ${after}\n`);
  }
  return proc;
}

test("Linux: a group lives as long as one of its members runs", (t) => {
  const proc = linuxProcesses(t, { 7: ["S", 7], 8: ["Z", 7], 9: ["Z", 9] });
  // Group 7 has the sleeping process 7 next to the zombie 8, so 7 is the answer. Group 9 consists
  // of a zombie alone and gives false, and group 10 has no member, which gives undefined.
  const members = [7, 9, 10].map((group) => linuxProcessGroupLiveMember(group, 8, proc));
  assert.deepEqual(members, [7, false, undefined]);
});

test("Linux: a program waits for the terminal when the call it is blocked in reads standard input", (t) => {
  const proc = linuxProcesses(t, { 7: ["S", 7] });
  // This becomes the memory of process 7, so an address in a call below is an offset into this
  // buffer: descriptor sets at 0x8 and 0x10, poll entries at 0x18 and 0x20.
  const memory = Buffer.alloc(40);
  memory.writeUInt8(0b01, 8); // the set of descriptor 0
  memory.writeUInt8(0b10, 16); // and of 1
  // A poll entry begins with a descriptor of four bytes, left at 0 here, and the requested events
  // follow it, hence the + 4.
  memory.writeInt16LE(1, 24 + 4); // 0, for input
  memory.writeInt16LE(4, 32 + 4); // 0, for output
  writeFileSync(join(proc, "7", "mem"), memory);
  mkdirSync(join(proc, "7", "fdinfo"));
  // Epoll descriptor 5 watches standard input and 6 watches descriptor 3, so waiting on 5 counts
  // as waiting for input and waiting on 6 doesn't.
  for (const [epoll, watched] of [
    [5, 0],
    [6, 3],
  ]) {
    writeFileSync(join(proc, "7", "fdinfo", String(epoll)), `pos:\t0\ntfd:        ${watched} events:       19\n`);
  }
  // A call is its number followed by its arguments in hexadecimal. With 23, the set at 0x10 holds
  // only descriptor 1, and a count of 0x0 covers nothing of the set at 0x8, so both give false.
  // With 7, the entry at 0x18 counts when the length is 0x1 but not when it is 0x0. The numbers
  // depend on the architecture: 0 on descriptor 0 waits on x64 but not on arm64, where 63 does.
  const cases: [arch: string, call: string, waits: boolean][] = [
    // What a shell leaves in registers that the call doesn't use.
    ["x64", "0 0x0 0x557d 0x2000 0xd4275dcd5a0225c9 0x7 0x557e 0x7ffc 0x7ff4", true],
    ["x64", "0 0x3 0x557d 0x2000 0x0 0x0 0x0 0x7ffc 0x7ff4", false],
    ["x64", "270 0x1 0x8 0x0 0x0 0x0 0x0", true],
    ["x64", "23 0x2 0x10 0x0 0x0 0x0 0x0", false],
    ["x64", "23 0x0 0x8 0x0 0x0 0x0 0x0", false],
    ["x64", "7 0x18 0x1 0xffffffff 0x0 0x0 0x0", true],
    ["x64", "271 0x20 0x1 0x0 0x0 0x0 0x0", false],
    ["x64", "7 0x18 0x0 0x0 0x0 0x0 0x0", false],
    ["x64", "232 0x5 0x8 0x10 0xffffffff 0x0 0x0", true],
    ["x64", "281 0x6 0x8 0x10 0xffffffff 0x0 0x0", false],
    ["x64", "1 0x0 0x8 0x10 0x0 0x0 0x0", false],
    ["x64", "running", false],
    ["x64", "-1 0x0 0x0", false],
    ["arm64", "63 0x0 0x8 0x10 0x0 0x0 0x0", true],
    ["arm64", "0 0x0 0x8 0x10 0x0 0x0 0x0", false],
  ];
  for (const [arch, call, waits] of cases) {
    writeFileSync(join(proc, "7", "task", "7", "syscall"), `${call}\n`);
    assert.equal(new LinuxProcessInspector(arch, proc).isStdinWaiting(7, 7), waits, `${arch} ${call}`);
  }
});

test("a process tree lists descendants first and ends where its links form a circle", () => {
  // Process 1 is the child of 3, 3 of 2, and 2 of 1. From 1 the walk reaches 2, then 3 and 4, and
  // has to stop when 3 leads back to 1. Without a memory of the visited pids it would go round for
  // ever.
  const rows = [
    [1, 3],
    [2, 1],
    [3, 2],
    [4, 2],
    [9, 8],
  ].map(([pid = 0, parentPid = 0]) => ({ pid, parentPid }));
  assert.deepEqual(
    processTree(rows, 1).map(({ pid }) => pid),
    [3, 4, 2, 1],
  );
  // No row has pid 7, so the tree is empty instead of holding a made-up root.
  assert.deepEqual(processTree(rows, 7), []);
});

test("macOS: what ps prints", () => {
  const started = "Mon Dec  1 08:00:00 2025";
  // Padding, trailing spaces and empty lines are part of normal output and leave the snapshot
  // complete. A line that can't be read as a process, as in the check further down, makes it
  // incomplete but still usable.
  const table = `    1     0 ${started}  \n\n  52     1 ${started}\n`;
  const inspect = (output: string) => new MacProcessInspector(() => output);
  const snapshot = inspect(table).snapshot();
  assert.deepEqual(snapshot.tree(1), [
    { pid: 52, started },
    { pid: 1, started },
  ]);
  assert.ok(snapshot.complete);
  assert.ok(!inspect(`${table}ps: odd\n`).snapshot().complete);
  assert.equal(inspect(" 52\n").foregroundPgid(1), 52);
  // Zero and negative numbers name no process group, so they count as no answer, like empty
  // output.
  for (const none of ["", "0\n", "-1\n"]) assert.equal(inspect(none).foregroundPgid(1), undefined);
});

test("Windows: a process is only signalled while it is the one that was seen", () => {
  // A pid can be given to another process, so the start time belongs to the identity. The test
  // changes these entries between the signals.
  const states = new Map([
    [10, { started: "1:1", active: true }],
    [12, { started: "1:2", active: true }],
  ]);
  const sent: [number, boolean][] = [];
  const inspector = new WindowsProcessInspector(
    // Process 11 can't be opened; its child is found all the same.
    {
      list: () =>
        [
          [10, 1],
          [11, 10],
          [12, 11],
        ].map(([pid = 0, parentPid = 0]) => ({ pid, parentPid })),
      state: (pid) => states.get(pid),
    },
    (pid, force) => void sent.push([pid, force]),
  );
  const [child, root] = inspector.snapshot().tree(10);
  assert.ok(child && root);
  assert.deepEqual([child.pid, root.pid], [12, 10]);
  inspector.signalProcess(child, "SIGTERM");
  // The same pid with another start time is another process, so SIGKILL must not be sent to it.
  // Further down the root keeps its start time but is no longer active, which rules it out as
  // well. Only the first SIGTERM gets through, with force false.
  states.set(12, { started: "2:0", active: true });
  inspector.signalProcess(child, "SIGKILL");
  states.set(10, { started: "1:1", active: false });
  inspector.signalProcess(root, "SIGKILL");
  assert.deepEqual(sent, [[12, false]]);
  // Throws when the structure isn't laid out as Windows has it.
  declareProcessStructures();
});

test("Windows: the system's answers are read as it means them, and every handle is closed", () => {
  // Runs both functions against one set of kernel answers and returns the process list, the state
  // of process 10 and the handles in the order they were closed.
  const read = (answers: Partial<Kernel32>): unknown[] => {
    const closed: number[] = [];
    const rows = [10, 11].map((pid) => ({ th32ProcessID: pid, th32ParentProcessID: pid - 1 }));
    // Fills the caller's entry in place and returns 1 for a row, or 0 when the rows have run out.
    const next = (_: number, entry: object): number => Number(rows.length > 0 && !!Object.assign(entry, rows.shift()));
    const kernel: Kernel32 = {
      CreateToolhelp32Snapshot: () => 4,
      // The caller has to set dwSize before the call; with any other value there is no first row
      // and the list stays empty.
      Process32FirstW: (snapshot, entry) => (Object(entry).dwSize === 568 ? next(snapshot, entry) : 0),
      Process32NextW: next,
      OpenProcess: (access) => (access === 0x101000 ? 8 : 0),
      GetProcessTimes: (_, created) => Number(!!Object.assign(created, { dwHighDateTime: 3, dwLowDateTime: 5 })),
      WaitForSingleObject: () => 258,
      CloseHandle: (handle) => closed.push(handle),
      ...answers,
    };
    return [snapshotWindowsProcesses(kernel), windowsProcessState(10, kernel), closed];
  };
  const list = [10, 11].map((pid) => ({ pid, parentPid: pid - 1 }));
  // Normally the snapshot's handle 4 is closed first and the process's handle 8 second. A failed
  // wait or a failed time query gives undefined but still closes 8. In the last row -1 and 0 mean
  // that no handle was obtained, so none may be closed.
  const cases: [Partial<Kernel32>, unknown[]][] = [
    [{}, [list, { started: "3:5", active: true }, [4, 8]]],
    [{ WaitForSingleObject: () => 0 }, [list, { started: "3:5", active: false }, [4, 8]]],
    [{ WaitForSingleObject: () => 0xffff_ffff }, [list, undefined, [4, 8]]],
    [{ GetProcessTimes: () => 0, Process32FirstW: () => 0 }, [[], undefined, [4, 8]]],
    [{ CreateToolhelp32Snapshot: () => -1, OpenProcess: () => 0 }, [[], undefined, []]],
  ];
  for (const [answers, expected] of cases) assert.deepEqual(read(answers), expected);
});

test("Windows: a tree is out of reach once its root has ended, since the pid may be another's", async () => {
  const sent: [number, boolean][] = [];
  const end = Promise.withResolvers<void>();
  const owner = new ProcessTreeOwner(10, end.promise, (pid, force) => void sent.push([pid, force]));
  owner.signal("SIGTERM");
  owner.signal("SIGKILL");
  end.resolve();
  // Gives the owner the chance to notice the end. The two signals before it are passed on, with
  // force true for SIGKILL only, and the one after it is dropped.
  await owner.waitForExit();
  owner.signal("SIGKILL");
  assert.deepEqual(sent, [
    [10, false],
    [10, true],
  ]);
});
