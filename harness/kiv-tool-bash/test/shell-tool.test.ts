/*
 * Runs the tool end to end, with real commands in a real sandbox, and compares what the model
 * reads, what lands on disk and what the jobs service reports. Each test mounts a runtime of its
 * own through startShellTool, which by default allows full access. No jobs service is part of that
 * setup, so tests about background commands load one first, and others rely on its absence to
 * provoke a refusal.
 */
import assert from "node:assert/strict";
import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { SandboxPwshExecutor } from "@quorvane-ai/kiv-bash-sandbox";
import { SessionId } from "@quorvane-ai/kiv-brand";
import { JobId } from "@quorvane-ai/kiv-jobs";
import { LocalJobRegistry } from "@quorvane-ai/kiv-jobs-local";
import type { ToolResult } from "@quorvane-ai/kiv-tools";
import { startShellTool, textOf } from "./shell-tools.ts";

/**
 * Must equal the session id that startShellTool gives its agent, since jobs are read, awaited and
 * killed in the name of their owner.
 */
const OWNER = SessionId("s");

test("the model reads the output of a command, and how it ended if that matters", async (t) => {
  const { run, cwd } = await startShellTool(t);
  mkdirSync(join(cwd, "sub"));
  // Each case holds a command, the arguments besides it and the whole text expected. Notes follow
  // the output in a fixed order, stderr before the way the command ended.
  const cases: [string, object, string][] = [
    ["pwd", {}, `${cwd}\n`],
    ["pwd", { workdir: "sub" }, `${join(cwd, "sub")}\n`],
    ["echo $KIV_SESSION_ID", {}, "s\n"],
    ["true", {}, "(no output)"],
    ["exit 2", {}, "(no output)\n[exit code: 2]"],
    ["echo e >&2", {}, "[stderr]\ne\n"],
    ["printf o; echo e >&2; kill -9 $$", {}, "o\n[stderr]\ne\n[killed by signal: SIGKILL]"],
    ["sleep 30", { timeoutMs: 50 }, "(no output)\n[timed out after 50ms]\n[killed by signal: SIGTERM]"],
  ];
  for (const [command, args, text] of cases) assert.equal(textOf(await run(command, args)), text);
  // The numbers up to 10000 take 48,894 bytes, more than the model is shown. The note about the
  // file comes first, and the last number must survive the cut.
  assert.match(textOf(await run("seq 10000")), /^\[only the end of the output; full output: \/.+\]\n[^]+\n10000\n$/);

  // A command that exits with 2 is still a successful call: the exit code is part of the value,
  // not an error of the tool.
  const { isError, value } = (await run("exit 2")) as { isError: false; value: object };
  const stream = { text: "", truncated: false };
  const sandbox = { mode: "danger-full-access", denied: false };
  const end = { exitCode: 2, signal: null, timedOut: false, aborted: false, timeoutMs: 120_000 };
  assert.deepEqual(
    { isError, value },
    { isError: false, value: { cwd, ...end, stdout: stream, stderr: stream, sandbox } },
  );
});

test("a command that the session's mode forbids changes nothing, and the model learns why", async (t) => {
  const { root, run, cwd } = await startShellTool(t, "read-only");
  const text = textOf(await run("touch file"));
  assert.match(text, /\n\[sandbox: file access denied under read-only mode\]\n\[sandbox: .+\]\n\[exit code: 1\]$/);
  const wider = { sandbox_permissions: "workspace-write", justification: "The file is wanted." };
  // Nobody is there to approve it.
  assert.equal((await run("touch file", wider)).isError, true);
  assert.deepEqual(readdirSync(cwd), []);
  // Asking for the mode that is already in force needs neither an approval nor a justification in
  // Bash.
  assert.equal(textOf(await run("echo ok", { sandbox_permissions: "read-only" })), "ok\n");

  let asked = 0;
  // From here on each request is counted and approved, for one call at a time.
  root.on("approval/request", async () => ((asked += 1), "allowed-once" as const));
  // The faults are a missing jobs service, a blank description and a directory that doesn't exist.
  // Each must surface in checkEscalation, before the approval is sought.
  for (const faulty of [{ run_in_background: true }, { description: " " }, { workdir: "missing" }]) {
    assert.equal((await run("touch file", { ...wider, ...faulty })).isError, true);
  }
  assert.equal(asked, 0, "nobody is asked about a call that is bound to fail");
  assert.equal(textOf(await run("touch file", wider)), "(no output)");
  assert.deepEqual(readdirSync(cwd), ["file"]);
  // The approval covered the previous call alone, so the next one is back under read-only.
  assert.match(textOf(await run("touch other")), /file access denied/);
});

test("a sandboxed command can read the file with the whole output of an earlier one", async (t) => {
  const { run } = await startShellTool(t, "workspace-write");
  // The path is cut out of the note that precedes the shortened output.
  const [, path = ""] = /full output: (.+)\]/.exec(textOf(await run("seq 10000"))) ?? [];
  assert.equal(textOf(await run(`head -n 2 ${path}`)), "1\n2\n");
});

/** Takes what PowerShell is started with, and has a shell that is at hand run the command. */
const PWSH = `#!/bin/sh
[ "$1 $2 $3 $4 $#" = "-NoLogo -NoProfile -NonInteractive -Command 5" ] && exec sh -c "\${5#*UTF8Encoding*; }"`;

test("with PowerShell mounted, the tool and its jobs are called so, and its commands are confined alike", async (t) => {
  const { root, run, cwd } = await startShellTool(t, "read-only", SandboxPwshExecutor);
  // The script insists on five arguments, the fifth being the command. It strips the shortest
  // prefix that contains UTF8Encoding and ends in a semicolon and a blank, and lets sh run the
  // rest.
  writeFileSync(join(cwd, "pwsh"), PWSH, { mode: 0o755 });
  const { PATH } = process.env;
  // The directory goes in front, so that the script is found before a PowerShell that may be
  // installed.
  process.env["PATH"] = `${cwd}:${PATH}`;
  t.after(() => (process.env["PATH"] = PATH));

  const result = await run(`echo "a 'b'"`);
  assert.equal(textOf(result), "a 'b'\n");
  // For a failed call Object(false) has no entries, so the comparison fails instead of throwing.
  // The order of the keys counts here.
  assert.deepEqual(Object.entries(Object(!result.isError && result.value)).slice(0, 2), [
    ["cwd", cwd],
    ["kind", "foreground"],
  ]);
  assert.match(textOf(await run("touch file")), /file access denied under read-only mode/);
  // PowerShell is stricter than Bash: even a request for the mode in force needs a justification.
  assert.match(textOf(await run("true", { sandbox_permissions: "read-only" })), /requires a justification/);
  assert.deepEqual(readdirSync(cwd), ["pwsh"]);

  // Loaded this late because only the background call below needs it.
  await root.plugin(LocalJobRegistry);
  const job = await root.jobs.wait(jobIdIn(await run("exit 3", { run_in_background: true })), 60_000, OWNER);
  assert.deepEqual([job.kind, job.detail], ["pwsh", "exit code: 3"]);
});

test("commands don't see the harness's credentials", async (t) => {
  process.env["QUORVANE_API_KEY"] = "very-secret";
  t.after(() => delete process.env["QUORVANE_API_KEY"]);
  const { run } = await startShellTool(t, "read-only");
  const text = textOf(await run("env"));
  // Proves that the environment really was printed; otherwise the missing secret would say
  // nothing.
  assert.match(text, /^KIV_SHELL=1$/m);
  assert.doesNotMatch(text, /very-secret/);
});

test("faulty arguments are refused before anything runs", async (t) => {
  const { run } = await startShellTool(t);
  const cases: [string, object, RegExp][] = [
    [" ", {}, /invalid command: expected a non-empty string/],
    ["true", { description: " " }, /invalid description: expected a non-empty string/],
    ["true", { timeoutMs: -1 }, /invalid timeoutMs: expected a positive number, got -1/],
    ["true", { justification: "x" }, /justification is only valid together with sandbox_permissions/],
    ["true", { run_in_background: true }, /no jobs service is loaded — run it without run_in_background/],
  ];
  for (const [command, args, message] of cases) {
    const result = await run(command, args);
    assert.equal(result.isError, true);
    assert.match(textOf(result), message);
  }
  // Bash lets a blank justification pass when no other mode is asked for, unlike the "x" above.
  assert.equal(textOf(await run("echo ok", { justification: " " })), "ok\n");
});

test("a command in the background belongs to its job", async (t) => {
  const { root, run } = await startShellTool(t);
  await root.plugin(LocalJobRegistry);
  const { jobs } = root;
  const start = async (command: string) => jobIdIn(await run(command, { run_in_background: true }));
  const endOf = async (id: JobId) => {
    const { status, detail } = await jobs.wait(id, 60_000, OWNER);
    return [status, detail];
  };

  const ended = await start("echo out; echo err >&2; exit 3");
  assert.deepEqual(await endOf(ended), ["completed", "exit code: 3"]);
  const { chunks, job } = jobs.read(ended, OWNER);
  // Sorted, because the order in which chunks of two channels arrive isn't fixed.
  assert.deepEqual(chunks.map(({ channel, text }) => `${channel} ${text}`).sort(), ["stderr err\n", "stdout out\n"]);
  assert.deepEqual([job.kind, job.label, job.owner], ["bash", "echo out; echo err >&2; exit 3", "s"]);
  const events = root.agents.get(OWNER)?.session.snapshotEvents() ?? [];
  const registered = events.find((event) => event.type === "job/registered");
  // The helper gives each call the id "c", and a call made directly is its own root.
  assert.deepEqual(registered?.data.toolCall, { callId: "c", rootCallId: "c" });

  assert.deepEqual(await endOf(await start("kill -9 $$")), ["killed", "signal: SIGKILL"]);
  const stopped = await start("sleep 30");
  jobs.kill(stopped, OWNER, "enough");
  // Only the status is compared, since the detail depends on whether the command had started when
  // the job was cancelled.
  assert.equal((await endOf(stopped))[0], "killed");
});

/**
 * Relies on the exact wording that the tool renders for a background job; what is left after the
 * prefix is the id.
 */
function jobIdIn(result: ToolResult): JobId {
  return JobId(textOf(result).replace("Started background job ", ""));
}
