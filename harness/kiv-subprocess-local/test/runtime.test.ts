/*
 * Runs programs through the local subprocess service and follows them from spawn to teardown:
 * output, input, control channel, termination and failed starts. Most tests take a service of
 * their own from startRuntime; a few call spawnSubprocess with the name of another platform, to
 * run that platform's path on the system at hand. A child's done settles with the exit of the
 * program itself, while waitForExit also covers the descendants it left behind, so tests that look
 * for survivors await the latter.
 */
import { SUBPROCESS_CONTROL_ENV, type SubprocessSpec } from "@quorvane-ai/kiv-subprocess";
import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { text } from "node:stream/consumers";
import { test, type TestContext } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { fallbackReason } from "../src/containment.ts";
import { spawnSubprocess } from "../src/direct-spawn.ts";
import type { LocalSubprocessRuntime } from "../src/index.ts";
import { bash, isRunning, startRuntime } from "./support.ts";

/**
 * Makes a test fail as soon as a spill file is asked for.
 */
const noSpills = { create: () => assert.fail("nothing to spill"), onFailure: () => undefined };

test("a process is done when it ends itself, its range when its descendants have ended", async (t) => {
  const { root } = await startRuntime(t);
  // The sleep inherits the output of bash and holds it open after the exit, so done must not
  // depend on the end of that stream.
  const child = root.subprocess.spawn(bash("sleep 60 & echo $!; exit 3"));
  assert.deepEqual(await child.done, { exitCode: 3, signal: null });
  const sleeper = Number(child.collected.stdout?.readFrom(0).text);
  assert.ok(isRunning(sleeper));
  // Still has an effect after done: the program is gone, but its range holds the sleep.
  child.terminate();
  await child.waitForExit();
  assert.ok(!isRunning(sleeper));
});

test("what refuses to end is killed after one grace period", async (t) => {
  const { root } = await startRuntime(t);
  const stop = new AbortController();
  // The sleep inherits the ignored TERM, so shell and sleep both survive the first signal and have
  // to be killed after the 50 ms.
  const script = "trap '' TERM; sleep 60 & echo $!; wait; sleep 60";
  const stdio: SubprocessSpec["stdio"] = { stdin: "ignore", stdout: "pipe", stderr: "inherit" };
  const child = root.subprocess.spawn(bash(script, { graceMs: 50, signal: stop.signal, stdio }));
  assert.ok(child.stdout);
  // The pid is printed after the trap is set. Aborting before this output could end bash with
  // SIGTERM and prove nothing.
  const [sleeper] = (await once(child.stdout, "data")) as [Buffer];
  stop.abort();
  assert.deepEqual(await child.done, { exitCode: null, signal: "SIGKILL" });
  await child.waitForExit();
  assert.ok(!isRunning(Number(sleeper)));
});

test("the collected output is complete when the process is done, however many run", async (t) => {
  const { root } = await startRuntime(t);
  // This is more than a Linux pipe holds by default, so the program can't finish until most of it
  // has been read. What remains in the pipe at the exit must still be collected before done
  // settles.
  const script = "head -c 200000 /dev/zero | tr '\\0' x; printf end >&2";
  const outputs = Array.from({ length: 60 }, async () => {
    const { done, collected } = root.subprocess.spawn(bash(script));
    await done;
    return [collected.stdout?.readFrom(0).text.length, collected.stderr?.readFrom(0).text];
  });
  for (const output of await Promise.all(outputs)) assert.deepEqual(output, [200_000, "end"]);
});

test("a program can open its standard streams by name, as in a terminal", async (t) => {
  const { root } = await startRuntime(t);
  const { stdio } = bash("");
  // Linux refuses to open a socket through /dev/stdin or /dev/stdout, so the streams have to be of
  // a kind that can be opened again by name.
  const script = "cat /dev/stdin > /dev/stderr; echo b > /dev/stdout";
  const child = root.subprocess.spawn(bash(script, { stdio: { ...stdio, stdin: { data: "ä\n" } } }));
  assert.deepEqual(await child.done, { exitCode: 0, signal: null });
  assert.equal(child.collected.stderr?.readFrom(0).text, "ä\n");
  assert.equal(child.collected.stdout?.readFrom(0).text, "b\n");
});

test("without the means of Linux, a process is held by its group all the same", async () => {
  const { stdio } = bash("");
  const spec = bash("cat; sleep 60", { stdio: { ...stdio, stdin: { data: "fed" } } });
  const child = spawnSubprocess(spec, { PATH: process.env["PATH"] ?? "" }, noSpills, "darwin");
  // The output shows that the data reached cat. After the end of the input the shell goes on to
  // its sleep, so there is still something to terminate.
  while (child.collected.stdout?.readFrom(0).text !== "fed") await new Promise(setImmediate);
  child.terminate();
  assert.deepEqual(await child.done, { exitCode: null, signal: "SIGTERM" });
  await child.waitForExit();
});

test("Windows: output that arrives after the exit event is waited for, but not for ever", async (t) => {
  // Only setTimeout stands still; the programs run in true time. The time limit therefore can't
  // expire before the late output arrives, however slow the machine is.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const start = (script: string) =>
    spawnSubprocess(bash(script), { PATH: process.env["PATH"] ?? "" }, noSpills, "win32");
  const late = start("(sleep 0.1; echo late) &");
  await late.done;
  assert.equal(late.collected.stdout?.readFrom(0).text, "late\n");

  // This sleep keeps the output open for a minute, so done can settle early only through the time
  // limit, which letTimePass runs down.
  const held = start("sleep 60 & echo $!");
  await letTimePass(t, held.done);
  const sleeper = Number(held.collected.stdout?.readFrom(0).text);
  assert.ok(isRunning(sleeper));
  // The sleep was neither terminated nor waited for above, so the test has to end it itself.
  process.kill(sleeper);
});

/** Turns the test's clock on until the promise has settled. */
async function letTimePass(t: TestContext, promise: Promise<unknown>): Promise<void> {
  // Turns a rejection into an ordinary result, so that the caller can examine the promise itself
  // afterwards.
  const settled = Promise.allSettled([promise]);
  // nextTurn yields undefined, which keeps the loop going with 1000 ms per turn. The array from
  // allSettled is truthy and ends it.
  while (!(await Promise.race([settled, nextTurn()]))) t.mock.timers.tick(1000);
}

test("processes that can't be killed are reported instead of waited for, as long as they run", async (t) => {
  const { root } = await startRuntime(t);
  const subprocess = root.subprocess as LocalSubprocessRuntime;
  const children = [1, 2].map(() => subprocess.spawn(bash("sleep 60")));
  // As when they run as another user.
  const refusal = t.mock.method(process, "kill", () => true);
  // process.kill now claims success and does nothing, so the teardown has to use up its time
  // limits. The children were spawned before, with the true functions in place.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const end = subprocess.disposeManagedProcesses();
  await letTimePass(t, end);
  await assert.rejects(end, { name: "AggregateError", message: "local subprocess teardown failed" });
  for (const child of children) await assert.rejects(child.done, { code: "SUBPROCESS_SURVIVED" });

  // Clock and kill have to be restored before the next attempt, or the children would go on
  // running.
  t.mock.timers.reset();
  refusal.mock.restore();
  subprocess.terminateForHostExit();
  for (const child of children) await child.emptied;
  // A second teardown succeeds once the processes are gone, although the first one was rejected.
  await subprocess.disposeManagedProcesses();
});

test("an input that nobody has closed ends with its process", async (t) => {
  const { root } = await startRuntime(t);
  // /missing never starts, but its input must be destroyed all the same, and waitForExit must
  // settle.
  for (const program of ["true", "/missing"]) {
    const child = root.subprocess.spawn(bash("", { argv: [program], stdio: { ...bash("").stdio, stdin: "pipe" } }));
    await child.waitForExit();
    assert.equal(child.stdin?.destroyed, true, program);
  }
});

test("each platform has its reason for holding processes by their group or tree only", () => {
  // A platform without a reason of its own, such as freebsd, gets a text that names it.
  const cases: [...Parameters<typeof fallbackReason>, RegExp][] = [
    ["linux", "terminal", /user-systemd scope/],
    ["darwin", "ordinary", /^macOS/],
    ["win32", "terminal", /ConPTY/],
    ["win32", "ordinary", /Job runner/],
    ["freebsd", "ordinary", /^platform freebsd/],
  ];
  for (const [platform, kind, reason] of cases) assert.match(fallbackReason(platform, kind), reason);
});

test("output that outgrows the memory stays in the harness's home for a week", async (t) => {
  const home = mkdtempSync(join(tmpdir(), "kiv-home-"));
  const previous = process.env["KIV_HOME"];
  process.env["KIV_HOME"] = home;
  // The variable belongs to the whole test process, so it is put back. Assigning undefined would
  // store the text "undefined", hence the delete.
  t.after(() => {
    if (previous === undefined) delete process.env["KIV_HOME"];
    else process.env["KIV_HOME"] = previous;
    rmSync(home, { recursive: true });
  });
  const directory = join(home, "process-output");
  mkdirSync(directory);
  const daysAgo = (days: number): Date => new Date(Date.now() - days * 86_400_000);
  // With a limit of a week, the file of eight days has to go and the one of six days has to stay.
  for (const [name, days] of Object.entries({ old: 8, recent: 6 })) {
    writeFileSync(join(directory, name), "");
    utimesSync(join(directory, name), daysAgo(days), daysAgo(days));
  }

  // Started only now, so that it finds the changed KIV_HOME and the two dated files.
  const { root } = await startRuntime(t);
  const stdout = { maxBytes: 10, spill: { maxBytes: 10_000 } };
  const child = root.subprocess.spawn(bash("seq 1000", { stdio: { stdin: "ignore", stdout, stderr: "inherit" } }));
  await child.done;
  const { text: tail, spillPath = "" } = child.collected.stdout?.readFrom(0) ?? {};
  // The last ten bytes: one line break, four bytes for 999 and its break, five for 1000 and its
  // break.
  assert.equal(tail, "\n999\n1000\n");
  assert.match(readFileSync(spillPath, "utf8"), /^1\n2\n[^]*\n1000\n$/);
  assert.deepEqual(readdirSync(directory).sort(), [basename(spillPath), "recent"].sort());
});

test("a program that can't be started fails the process, not the harness", async (t) => {
  const { root } = await startRuntime(t);
  const missing = join(tmpdir(), "missing-directory");
  // A missing program and a missing working directory both give ENOENT; only the message tells
  // them apart. The last argument is longer than the system accepts.
  const cases: [Partial<SubprocessSpec>, { code: string; message?: RegExp }][] = [
    [{ argv: [join(missing, "program")] }, { code: "ENOENT" }],
    [{ cwd: missing }, { code: "ENOENT", message: /working directory .*missing-directory is missing/ }],
    [{ argv: ["bash", "-c", "x".repeat(3_000_000)] }, { code: "E2BIG", message: /put long text into a file/ }],
  ];
  // The input is never read and the output never written. Neither may cause an error of its own or
  // leave a stream open, so reading stdout below ends with an empty text.
  const stdio: SubprocessSpec["stdio"] = { stdin: { data: "unread" }, stdout: "pipe", stderr: { maxBytes: 10 } };
  for (const [fault, expected] of cases) {
    const child = root.subprocess.spawn(bash("", { stdio, ...fault }));
    await assert.rejects(child.done, expected);
    await child.waitForExit();
    assert.ok(child.stdout);
    assert.equal(await text(child.stdout), "");
  }
});

test("a program talks over its control channel and hides it from its own children", async (t) => {
  const { root } = await startRuntime(t);
  const child = root.subprocess.spawn({
    argv: [process.execPath, join(import.meta.dirname, "fixtures", "controlled.ts")],
    cwd: tmpdir(),
    stdio: { stdin: "ignore", stdout: "inherit", stderr: "inherit", control: "pipe" },
    graceMs: 1000,
  });
  assert.ok(child.control);
  child.control.write("hello");
  const [answer] = (await once(child.control, "data")) as [Buffer];
  assert.deepEqual(JSON.parse(String(answer)), { heard: "hello", marker: null });

  // Prints which descriptors from 3 to 40 are open in the program. With a control channel
  // requested, 7 is the only one allowed.
  const listOpen = "for fd in {3..40}; do [ -e /dev/fd/$fd ] && echo $fd; done";
  const other = root.subprocess.spawn(bash(listOpen, { stdio: { ...bash("").stdio, control: "pipe" } }));
  await other.done;
  assert.equal(other.collected.stdout?.readFrom(0).text, "7\n", "nothing else of the harness is open in its children");

  // The name is written in lower case to show that the reservation holds for any spelling of the
  // variable.
  assert.throws(() => root.subprocess.spawn(bash("", { env: { [SUBPROCESS_CONTROL_ENV.toLowerCase()]: "pipe" } })), {
    message: `${SUBPROCESS_CONTROL_ENV} is reserved for subprocess control-channel setup`,
  });
  // The controlled program hasn't been told to end; disposing the service has to close its channel
  // before it returns.
  await root.fiber.dispose();
  assert.ok(child.control.closed);
});

test("the service ends with all it started, and starts nothing more", async (t) => {
  const { root, warnings } = await startRuntime(t);
  // Kept in a variable, because the last check calls the service after its disposal.
  const { subprocess } = root;
  const children = [1, 2, 3].map(() => subprocess.spawn(bash("sleep 60 & sleep 60")));
  assert.equal(warnings.length, 1, "one warning for all of them");
  await root.fiber.dispose();
  for (const child of children) assert.deepEqual(await child.done, { exitCode: null, signal: "SIGTERM" });
  assert.throws(() => subprocess.spawn(bash("true")), /is ending/);
});
