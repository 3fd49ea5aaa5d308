/*
 * Checks terminals at two levels. The shell tests start real programs through the runtime and
 * judge them by what they print and by which processes still run. The tests for Windows drive
 * `LocalTerminalHandle` with a fake terminal, process list and tree kill, so they need no Windows.
 * Output is taken in order through `reader`, so waiting for a pattern also waits until the shell
 * has got that far.
 */
import type { TerminalHandle, TerminalSpec } from "@quorvane-ai/kiv-subprocess";
import assert from "node:assert/strict";
import { tmpdir } from "node:os";
import { test } from "node:test";
import { WindowsProcessInspector } from "../src/inspect/windows-inspector.ts";
import type { PseudoTerminal } from "../src/terminal/pseudo-terminal.ts";
import { terminalEnvironment } from "../src/terminal/terminal-environment.ts";
import { LocalTerminalHandle } from "../src/terminal/terminal-handle.ts";
import { bash, isRunning, startRuntime } from "./support.ts";

/**
 * Without startup files nothing replaces this prompt, which the tests wait for as `$ `.
 */
const spec: TerminalSpec = {
  argv: ["bash", "--norc", "--noprofile", "-i"],
  cwd: tmpdir(),
  env: { PS1: "$ ", HISTFILE: "" },
  cols: 100,
  rows: 30,
  terminalType: "xterm-256color",
  graceMs: 2000,
};

/** Answers the next place in the terminal's output that matches; what comes before it is never looked at again. */
function reader(terminal: TerminalHandle): (pattern: RegExp) => Promise<RegExpExecArray> {
  // Kept between calls, since one chunk can hold several answers: after `20
  // 90\r\nxterm-256color\r\n$ ` has matched the size and type, `$ ` is left for the next pattern.
  let unread = "";
  const chunks = terminal.output.iterator({ destroyOnReturn: false });
  return async (pattern) => {
    for (;;) {
      // The search covers all unread text, so a match may be spread over chunks. A pattern with
      // the `g` flag would start at its own `lastIndex` instead.
      const match = pattern.exec(unread);
      if (match) {
        unread = unread.slice(match.index + match[0].length);
        return match;
      }
      const next = (await chunks.next()) as IteratorResult<Buffer>;
      if (next.done) throw new Error(`the terminal ended after ${JSON.stringify(unread)}`);
      unread += String(next.value);
    }
  };
}

test("a shell has a terminal, whose foreground can be seen and signalled", async (t) => {
  const { root } = await startRuntime(t);
  const terminal = await root.subprocess.spawnTerminal(spec);
  const shows = reader(terminal);
  terminal.resize(90, 20);
  terminal.write("stty size; echo $TERM\n");
  // `stty` prints rows before columns, so `resize(90, 20)` shows as `20 90`.
  await shows(/20 90\r\nxterm-256color\r\n/);
  await shows(/\$ /);

  terminal.write("cat\n");
  let foreground = await terminal.inspectForeground();
  // Right after the write the shell may still be in the foreground, waiting for input itself. Only
  // another group that waits is `cat`.
  while (!foreground?.waitsForInput || foreground.processGroupId === terminal.pid) {
    foreground = await terminal.inspectForeground();
  }
  assert.equal(await terminal.inspectActivity(), "busy");
  assert.equal(await terminal.signalForeground("SIGINT"), foreground.processGroupId);
  await shows(/\$ /);
  // The prompt is printed before the shell blocks for input, so "idle" may come a moment after it.
  while ((await terminal.inspectActivity()) !== "idle");

  // Here it is the shell itself that works.
  terminal.write("echo begun; while :; do :; done\n");
  // The terminal echoes the typed line too, but there `begun` is followed by a semicolon. The line
  // break marks the command's own output.
  await shows(/begun\r\n/);
  assert.equal(await terminal.inspectActivity(), "busy");
  // The loop is built into the shell, so no other group is in the foreground and a SIGKILL would
  // take the terminal's shell.
  await assert.rejects(terminal.signalForeground("SIGKILL"), /refusing to SIGKILL the terminal shell/);
});

test("neither a long input nor a slow reader holds up the harness or loses anything", async (t) => {
  const { root } = await startRuntime(t);
  // It prints what it reads, so it takes no more while nobody reads what it prints.
  const script = "stty -echo; echo ready; head -c 200000; echo copied; read; seq 11800";
  const terminal = await root.subprocess.spawnTerminal({ ...spec, argv: ["bash", "--norc", "-c", script] });
  const shows = reader(terminal);
  await shows(/ready/);
  // 2000 lines of 100 bytes are exactly the 200000 that `head` waits for; one byte lost would
  // leave it waiting. The short lines stay below the terminal's limit for a single line.
  terminal.write(`${"x".repeat(99)}\n`.repeat(2000));
  await shows(/x\r\ncopied\r\n/);
  // Nobody reads the numbers until the program has ended. They are 6 KB more than the stream's 64 KiB, which the
  // kernel's buffer holds: with much more, the program would rightly wait for a reader for ever.
  terminal.write("\n");
  // With `\r\n` after each, the numbers take 71,494 bytes, against 65,536 in 64 KiB. The end must
  // be reported before anybody reads them, and the last number must still arrive afterwards.
  assert.deepEqual(await terminal.done, { exitCode: 0, signal: null });
  await shows(/\n11800\r\n/);
});

test("no other program can type into a terminal", async (t) => {
  const { root } = await startRuntime(t);
  await root.subprocess.spawnTerminal(spec);
  // Runs while the terminal is open and prints every descriptor from 3 to 200 that is a terminal.
  // An inherited one would show up here.
  const other = root.subprocess.spawn(bash("for fd in {3..200}; do [ -t $fd ] && echo $fd; done"));
  await other.done;
  assert.equal(other.collected.stdout?.readFrom(0).text, "");
});

test("a process of another user in a terminal is reported, and keeps no other from ending", async (t) => {
  const { root } = await startRuntime(t);
  const terminal = await root.subprocess.spawnTerminal({ ...spec, graceMs: 500 });
  terminal.write("sleep 60 & echo pid=$!; sleep 60 & echo pid=$!\n");
  // The echoed command has `pid=$!`, which `\d+` passes over. The `\r` makes sure that a number
  // has arrived whole.
  const [foreign = 0, own = 0] = (await reader(terminal)(/pid=(\d+)\r[^]*pid=(\d+)\r/)).slice(1).map(Number);
  const kill = process.kill.bind(process);
  const refusal = t.mock.method(process, "kill", (pid: number, signal?: string) => {
    // Refuses every signal to this one pid, as the system does for another user's process. All
    // other calls reach the real `kill`.
    if (pid === foreign) throw Object.assign(new Error("kill EPERM"), { code: "EPERM" });
    return kill(pid, signal);
  });
  await assert.rejects(terminal.terminate(), { message: `terminal cleanup failed; surviving pids: ${foreign}` });
  assert.ok(!isRunning(own));

  refusal.mock.restore();
  // The failed attempt must leave the handle usable: once the refusal is gone, a second call
  // finishes the work.
  await terminal.terminate();
  assert.ok(!isRunning(foreign));
});

/** Records what is done to it. Its exit event never comes. */
function silentTerminal(events: unknown[]): PseudoTerminal {
  return {
    pid: 7,
    done: new Promise(() => {}),
    onData: () => () => undefined,
    // `write` and `kill` share one list, so a test also sees their order.
    write: (data) => void events.push(data),
    kill: (signal) => void events.push(signal),
    pause: () => undefined,
    resume: () => undefined,
    resize: () => undefined,
  };
}

test("Windows: a terminal gets the signals that the platform has", async () => {
  const typed: unknown[] = [];
  const signalled: unknown[] = [];
  const terminal = silentTerminal(typed);
  const system = { list: () => [], state: () => undefined };
  const inspector = new WindowsProcessInspector(system, (...tree) => void signalled.push(tree));
  const handle = new LocalTerminalHandle(terminal, inspector, 1, () => undefined, "win32");
  assert.equal(await handle.signalForeground("SIGINT"), 7);
  await handle.signalForeground("SIGTERM");
  // SIGINT is typed as the Ctrl+C character and kills nothing, while SIGTERM goes to the process
  // tree and types nothing.
  assert.deepEqual([typed, signalled], [["\u0003"], [[7, false]]]);
  for (const signal of ["SIGTSTP", "SIGHUP"] as const) {
    await assert.rejects(handle.signalForeground(signal), /unsupported on Windows/);
  }
});

test("Windows: a terminal closes, whether or not its shell can be identified and its exit is reported", async () => {
  // Answers all that happened, in order, and last the error message, or undefined when the
  // terminal closed.
  const closeWith = async (started: string | undefined): Promise<unknown[]> => {
    const events: unknown[] = [];
    let active = true;
    const system = {
      list: () => [{ pid: 7, parentPid: 1 }],
      state: () => (started === undefined ? undefined : { started, active }),
    };
    const inspector = new WindowsProcessInspector(system, (...tree) => {
      events.push(tree);
      // Only a call with true as its second argument ends the fake shell, so the first, milder
      // attempt has to be followed by another.
      active = !tree[1];
    });
    const handle = new LocalTerminalHandle(silentTerminal(events), inspector, 1, () => events.push("closed"), "win32");
    const end = await handle.terminate().catch((error: Error) => error.message);
    // The fake never reports an exit, so the handle has to settle `done` itself, with neither code
    // nor signal known.
    if (end === undefined) assert.deepEqual(await handle.done, { exitCode: null, signal: null });
    return [...events, end];
  };
  assert.deepEqual(await closeWith("1:1"), [[7, false], [7, true], "closed", undefined]);
  const unknown = ["SIGTERM", "SIGKILL", "terminal cleanup failed; surviving pid: 7"];
  // A shell without a known state gets no tree kill. The terminal's own `kill` is used instead,
  // and as the pid stays listed, the close fails and "closed" is missing.
  assert.deepEqual(await closeWith(undefined), unknown);
});

test("a person's shell is the one that the platform names", () => {
  const cases: [NodeJS.Platform, Record<string, string>, unknown][] = [
    ["win32", { ComSpec: "C:\\cmd.exe", SHELL: "/bin/sh" }, { platform: "windows", defaultShell: "C:\\cmd.exe" }],
    ["win32", { ComSpec: "" }, { platform: "windows" }],
    ["darwin", { SHELL: "/bin/zsh" }, { platform: "posix", defaultShell: "/bin/zsh" }],
  ];
  // The comparison is strict: where no shell is expected, `defaultShell` must be absent, not
  // merely undefined.
  for (const [platform, env, expected] of cases) assert.deepEqual(terminalEnvironment(platform, env), expected);
});

test("a terminal closes with all that was started in it, also what has left the shell", async (t) => {
  const { root } = await startRuntime(t);
  // The inner shell ignores SIGTERM and SIGHUP, so the test has to sit out this grace period
  // before the kill.
  const terminal = await root.subprocess.spawnTerminal({ ...spec, graceMs: 200 });
  const shows = reader(terminal);
  // Its parent ends at the first signal and leaves it behind, in a session of its own.
  terminal.write(
    "(setsid bash -c 'trap \"\" TERM HUP; sleep 60 & echo pid=$!; wait; sleep 60' & echo pid=$!; wait) &\n",
  );
  // The two lines may come in either order, as both pids get the same check.
  const pids = (await shows(/pid=(\d+)\r[^]*pid=(\d+)\r/)).slice(1).map(Number);
  // Output that nobody reads must not keep the shell from ending.
  terminal.write("yes\n");
  await terminal.terminate();
  await terminal.done;
  for (const pid of [terminal.pid, ...pids]) assert.ok(!isRunning(pid), `${pid} still runs`);
});

test("a terminal that is opened while the service ends doesn't stay", async (t) => {
  const { root } = await startRuntime(t);
  // Not awaited, so that the service begins to end during the start. Either result is accepted: a
  // refused start, or a terminal whose shell is gone once the service has ended.
  const opening = root.subprocess.spawnTerminal(spec);
  const end = root.fiber.dispose();
  const terminal = await opening.catch(() => undefined);
  await end;
  if (terminal) assert.ok(!isRunning(terminal.pid));
});
