/*
 * Runs a harness as a process of its own and watches it from outside. One set of tests ends it in
 * different ways and polls until the programs it started are gone; the others let a script report
 * what it can see of the harness and which signals reach it. startHost gives the harness secrets
 * in its environment and an extra open descriptor, so that there is something to leak.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { test, type TestContext } from "node:test";
import { isRunning } from "./support.ts";

const HOST = join(import.meta.dirname, "fixtures", "host.ts");
const linuxOnly = process.platform === "linux" ? false : "reads /proc";

/** Root may read everything, unless it has no capabilities. */
const withoutCapabilities =
  process.platform === "linux" && process.getuid?.() === 0
    ? ["setpriv", "--bounding-set=-all", "--inh-caps=-all"]
    : ["env"];

/**
 * bash replaces itself through exec, and env or setpriv does the same, so host is the harness
 * itself in the end and host.kill doesn't stop at a wrapper.
 */
function startHost(t: TestContext, end: string, script: string) {
  const program = [...withoutCapabilities, process.execPath, "--disable-sigusr1", HOST, end, script];
  // Started carelessly, with a file open that is none of its business.
  const host = spawn("bash", ["-c", 'exec "$0" "$@" 20>&1', ...program], {
    cwd: tmpdir(),
    env: { PATH: process.env["PATH"], QUORVANE_API_KEY: "secret-1", SEARCH_KEY: "secret-2", EDITOR: "vi" },
    stdio: ["ignore", "pipe", "pipe"],
  });
  t.after(() => host.kill("SIGKILL"));
  return host;
}

for (const end of ["exit", "throw", "dispose", "SIGTERM", "SIGINT", "SIGHUP"] as const) {
  test(`no process outlives its harness: ${end}`, async (t) => {
    // An ignored signal stays ignored in programs started afterwards, so the background sleep
    // disregards TERM and HUP just as the shell does. Neither goes away on a polite request.
    const host = startHost(t, end, "trap '' TERM HUP; sleep 300 & echo pid=$$ pid=$! ready; wait; sleep 300");
    // Listening starts before the output is read; an exit during the reading would otherwise be
    // missed.
    const ended = once(host, "exit");
    let output = "";
    // Leaving the loop would normally destroy the stream, and the harness would then write to a
    // closed pipe while it ends.
    for await (const chunk of host.stdout.iterator({ destroyOnReturn: false })) {
      output += String(chunk);
      if (/ready[^]*ready/.test(output)) break;
    }
    const signal = end.startsWith("SIG") ? (end as NodeJS.Signals) : null;
    if (signal) host.kill(signal);
    // The second value of the exit event is the signal. The harness has to die of the signal it
    // was sent, not exit with a code, and for the other ends the value is null.
    assert.equal(((await ended) as [number, string])[1], signal);
    const pids = [...output.matchAll(/pid=(\d+)/g)].map(([, pid]) => Number(pid));
    // The script runs twice and prints the pid of its shell and of its sleep each time: 2 × 2 = 4.
    assert.equal(pids.length, 4);
    // A kill takes effect after the harness is gone. Without one, the test runs out of time.
    while (pids.some(isRunning)) await new Promise(setImmediate);
  });
}

test("a program finds no secret or open file of the harness", { skip: linuxOnly }, async (t) => {
  // Both files must be out of reach: the environment of the script's parent for lack of
  // permission, and descriptor 20, which startHost opened, because it isn't passed on.
  const host = startHost(t, "exit", "env; cat /proc/$PPID/environ /dev/fd/20; echo; echo ready");
  const [output, errors] = await Promise.all([text(host.stdout), text(host.stderr)]);
  assert.match(output, /^EDITOR=vi$/m);
  assert.doesNotMatch(output, /secret/);
  assert.match(errors, /environ: Permission denied\n.*\/dev\/fd\/20: No such file/);
});

test("a program gets the SIGUSR1 that the harness blocks for itself", { skip: linuxOnly }, async (t) => {
  const host = startHost(t, "exit", "trap 'echo caught' USR1; kill -USR1 $$ $PPID; echo ready");
  // Once in a terminal, and once without.
  assert.match(await text(host.stdout), /^caught\s+ready\s+caught\s+ready\s+$/);
});
