import assert from "node:assert/strict";
import { test } from "node:test";
import { parseProcStat } from "../src/inspect/linux-process.ts";
import { MacProcessInspector } from "../src/inspect/mac-inspector.ts";
import { processTree } from "../src/inspect/process-table.ts";
import { WindowsProcessInspector } from "../src/inspect/windows-inspector.ts";
import { declareProcessStructures } from "../src/inspect/windows-processes.ts";
import { ProcessTreeOwner } from "../src/process-tree.ts";

test("a Linux status line is read whatever the program is called, or not at all", () => {
  const after = "0 -1 4194304 0 0 0 0 0 0 0 0 20 0 1 0 98765 1000";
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

test("a process tree lists descendants first and ends where its links form a circle", () => {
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
  assert.deepEqual(processTree(rows, 7), []);
});

test("macOS: what ps prints", () => {
  const started = "Mon Dec  1 08:00:00 2025";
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
  for (const none of ["", "0\n", "-1\n"]) assert.equal(inspect(none).foregroundPgid(1), undefined);
});

test("Windows: a process is only signalled while it is the one that was seen", () => {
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
  states.set(12, { started: "2:0", active: true });
  inspector.signalProcess(child, "SIGKILL");
  states.set(10, { started: "1:1", active: false });
  inspector.signalProcess(root, "SIGKILL");
  assert.deepEqual(sent, [[12, false]]);
  // Throws when the structure isn't laid out as Windows has it.
  declareProcessStructures();
});

test("Windows: a tree is out of reach once its root has ended, since the pid may be another's", async () => {
  const sent: [number, boolean][] = [];
  const end = Promise.withResolvers<void>();
  const owner = new ProcessTreeOwner(10, end.promise, (pid, force) => void sent.push([pid, force]));
  owner.signal("SIGTERM");
  owner.signal("SIGKILL");
  end.resolve();
  await owner.waitForExit();
  owner.signal("SIGKILL");
  assert.deepEqual(sent, [
    [10, false],
    [10, true],
  ]);
});
