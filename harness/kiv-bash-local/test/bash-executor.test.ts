import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import type { ShellRequest } from "@quorvane-ai/kiv-shell";
import LocalSubprocessRuntime from "@quorvane-ai/kiv-subprocess-local";
import { Context } from "@quorvane-ai/trellon";
import { LocalBashExecutor } from "../src/index.ts";

type Config = Parameters<typeof LocalBashExecutor.Config.default>[0];

async function start(t: TestContext, config: Config = {}) {
  const root = new Context();
  t.after(() => root.fiber.dispose());
  root.logger = { ...root.logger, warn: () => undefined };
  await root.plugin(LocalSubprocessRuntime);
  await root.plugin(LocalBashExecutor, config);
  const { shell } = root;
  const execute = (request: ShellRequest) => shell.execute(shell.resolve(request));
  return { shell, execute, run: async (request: ShellRequest) => (await execute(request)).result() };
}

test("a request gets what it leaves open from the settings, and no more time than they allow", async (t) => {
  const { shell } = await start(t, { timeoutMs: 1000, maxTimeoutMs: 5000, maxOutputBytes: 10, cwd: "/somewhere" });
  const open = { command: "true", workdir: "/somewhere", timeoutMs: 1000, onExpiry: "kill", stdoutMaxBytes: 10 };
  assert.deepEqual(shell.resolve({ command: "true" }), open);
  const asked = { command: "true", workdir: "/else", timeoutMs: 9000, stdoutMaxBytes: 99, stdin: "" };
  const resolved = shell.resolve(asked);
  assert.deepEqual(resolved, { ...open, ...asked, timeoutMs: 5000 });

  const { stdio, cwd } = shell.spawnSpec(resolved, ["x"]);
  const spill = { maxBytes: 100 * 1024 * 1024 };
  assert.equal(cwd, "/else");
  assert.deepEqual(stdio, { stdin: { data: "" }, stdout: { maxBytes: 99, spill }, stderr: { maxBytes: 10, spill } });
  assert.equal(shell.spawnSpec(shell.resolve({ command: "true" }), ["x"]).stdio.stdin, "ignore");

  assert.throws(
    () => shell.resolve({ command: "true", timeoutMs: 0 }),
    /^RangeError: bash-local: request\.timeoutMs must/,
  );
  assert.throws(() => shell.resolve({ command: "true", stdoutMaxBytes: Number.NaN }), /request\.stdoutMaxBytes must/);
});

test("settings that no command can run with are refused at the next command", async (t) => {
  const cases: [Config, RegExp | undefined][] = [
    [{ graceMs: 2_147_483_647 }, undefined],
    [{ graceMs: 2_147_483_648 }, /^RangeError: bash-local: graceMs must be no greater than 2147483647$/],
    [{ maxSpillBytes: 0 }, /^RangeError: bash-local: maxSpillBytes must be a positive finite number$/],
  ];
  for (const [config, message] of cases) {
    const { shell } = await start(t, config);
    if (message) assert.throws(() => shell.resolve({ command: "true" }), message);
    else shell.resolve({ command: "true" });
  }
});

test("a command has its directory, input, variables and exit", async (t) => {
  const { run } = await start(t);
  const workdir = realpathSync(tmpdir());
  const result = await run({
    command: 'pwd; cat; echo "$A $KIV_B $TERM"; echo error > /dev/stderr; exit 3',
    workdir,
    stdin: "input\n",
    env: { A: "a", KIV_B: "loses" },
    kivEnv: { KIV_B: "b" },
  });
  assert.deepEqual(result, {
    exitCode: 3,
    signal: null,
    timedOut: false,
    aborted: false,
    timeoutMs: 120_000,
    stdout: { text: `${workdir}\ninput\na b dumb\n`, truncated: false },
    stderr: { text: "error\n", truncated: false },
  });
});

test("of long output the end is kept, and a file has all of it", async (t) => {
  const { KIV_HOME = "" } = process.env;
  const home = mkdtempSync(join(tmpdir(), "kiv-bash-local-"));
  process.env["KIV_HOME"] = home;
  t.after(() => {
    process.env["KIV_HOME"] = KIV_HOME;
    rmSync(home, { recursive: true, force: true });
  });
  const { run } = await start(t, { maxOutputBytes: 10 });
  const { stdout } = await run({ command: "seq 1000" });
  assert.equal(stdout.text, "\n999\n1000\n");
  assert.equal(stdout.truncated, true);
  assert.equal(readFileSync(stdout.spillPath ?? "", "utf8").split("\n").length, 1001);
});

test("a command ends with its time, its signal or its kill, together with what it has started", async (t) => {
  const { execute } = await start(t, { graceMs: 100 });
  const command = "trap '' TERM; (while :; do sleep 0.01; done) & echo $!; wait";
  const control = new AbortController();
  const cases: [ShellRequest, () => void, object][] = [
    [{ command, timeoutMs: 300 }, () => undefined, { timedOut: true, aborted: false }],
    [
      { command, signal: control.signal },
      () => control.abort(new Error("enough")),
      { timedOut: false, aborted: true, stopped: "enough" },
    ],
  ];
  for (const [request, end, expected] of cases) {
    const execution = await execute(request);
    await firstOutput(execution.observed.stdout);
    end();
    const { stdout, timedOut, aborted, stopped } = await execution.result();
    assert.deepEqual({ timedOut, aborted, ...(stopped !== undefined && { stopped }) }, expected);
    assert.equal(execution.status, "killed");
    assert.equal(isRunning(stdout.text.trim()), false);
  }

  const killed = await execute({ command: "trap 'exit 0' TERM; echo ready; while :; do sleep 0.01; done" });
  await firstOutput(killed.observed.stdout);
  killed.kill();
  await killed.done;
  assert.deepEqual([killed.status, killed.exitCode, killed.signal], ["killed", 0, null]);
});

/** Not so for a process that has ended and only waits to be collected. */
function isRunning(pid: string): boolean {
  const { stdout } = spawnSync("ps", ["-o", "stat=", "-p", pid], { encoding: "utf8" });
  return /^[^Z]/.test(stdout.trim());
}

async function firstOutput(stream: { readFrom(offset: number): { text: string } }): Promise<void> {
  while (stream.readFrom(0).text === "") await new Promise((resolve) => setImmediate(resolve));
}

test("a command that can't be started fails, and one that leaves something running ends at once", async (t) => {
  const { run } = await start(t);
  await assert.rejects(run({ command: "true", workdir: "/nowhere" }), { code: "ENOENT" });
  const { exitCode, stdout } = await run({ command: "sleep 30 & echo started", timeoutMs: 10_000 });
  assert.deepEqual([exitCode, stdout.text], [0, "started\n"]);
});
