/*
 * Runs real commands through SandboxBashExecutor and checks what their results say about the
 * sandbox: what it denied, whether its runner failed, and what is left after a timeout. Each test
 * calls start for a fresh context and workspace with the sandbox it wants. The tests in the loop
 * run for bubblewrap and for Landlock, and are skipped where the host can't do it. The last two
 * need neither: they leave the sandbox out, or put a false runner in its place.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, realpathSync, rmSync } from "node:fs";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import { LocalSandboxProvider, type SandboxOverrides } from "@quorvane-ai/kiv-sandbox-local";
import { type SandboxMode, SandboxPolicyService } from "@quorvane-ai/kiv-sandbox-policy";
import { SessionStore } from "@quorvane-ai/kiv-session";
import { SessionProjectionRegistry } from "@quorvane-ai/kiv-session-projection";
import type { ShellRequest } from "@quorvane-ai/kiv-shell";
import LocalSubprocessRuntime from "@quorvane-ai/kiv-subprocess-local";
import { Context } from "@quorvane-ai/trellon";
import { SandboxBashExecutor } from "../src/index.ts";

type SandboxConfig = Parameters<typeof LocalSandboxProvider.Config.default>[0];

/** Not in /tmp, which sandboxes let commands write to. */
async function start(t: TestContext, overrides: SandboxOverrides | undefined, config: SandboxConfig = {}) {
  // Links are resolved first, so the workspace root is the real path that a sandbox rule has to
  // match.
  const home = realpathSync(mkdtempSync("/var/tmp/kiv-bash-sandbox-"));
  const workspaceRoot = join(home, "workspace");
  mkdirSync(workspaceRoot);
  const root = new Context();
  // Registered before the plugins load, so it also cleans up when one of them fails to. The
  // context is disposed first, while the directory its commands work in still exists.
  t.after(async () => {
    await root.fiber.dispose();
    rmSync(home, { recursive: true, force: true });
  });
  root.logger = { ...root.logger, warn: () => undefined };
  await root.plugin(SessionStore);
  await root.plugin(SessionProjectionRegistry);
  await root.plugin(SandboxPolicyService, { defaultMode: "read-only", workspaceRoot });
  await root.plugin(LocalSubprocessRuntime);
  if (overrides) {
    await root.plugin(
      class extends LocalSandboxProvider {
        /**
         * The overrides are a third constructor argument besides context and configuration, so a
         * subclass has to slip them in.
         */
        constructor(...[ctx, resolved]: ConstructorParameters<typeof LocalSandboxProvider>) {
          super(ctx, resolved, overrides);
        }
      },
      config,
    );
  }
  await root.plugin(SandboxBashExecutor);
  const { shell } = root;
  // The request is spread last, so a test can replace the workdir or add an environment and a time
  // limit.
  const execute = (command: string, mode?: SandboxMode, request: Partial<ShellRequest> = {}) => {
    // Without a mode the policy stays undefined, and the default mode given to
    // SandboxPolicyService applies.
    const sandboxPolicy = mode && { mode, workspaceRoot };
    return shell.execute(shell.resolve({ command, workdir: workspaceRoot, sandboxPolicy, ...request }));
  };
  const run = async (command: string, mode?: SandboxMode) => (await execute(command, mode)).result();
  return { root, execute, run, workspaceRoot };
}

/**
 * Being installed is not enough, so it is tried out. When bwrap can't be spawned the status is
 * null, which counts as not running too.
 */
const bubblewrapRuns = spawnSync("bwrap", ["--ro-bind", "/", "/", "true"]).status === 0;

/**
 * Each row holds the runner, the enforcement its results must report, and false or the reason to
 * skip its tests.
 */
const RUNGS = [
  ["bwrap", "full", !bubblewrapRuns && "bubblewrap doesn't run here; try apt-get install bubblewrap"],
  ["landlock", "partial", process.platform !== "linux" && "Landlock is a part of Linux"],
] as const;

for (const [rung, enforcement, skip] of RUNGS) {
  test(`${rung}: a result tells what the sandbox did to the command`, { skip }, async (t) => {
    const { root, run } = await start(t, { chain: [rung] });
    assert.equal(root.shell.sandboxMode, "read-only");
    // The commands start in the workspace, so "../file" lies just outside it. Under full access
    // the record has no enforcement, because confinedLaunch returns before it asks for a sandbox.
    const cases: [string, SandboxMode | undefined, object][] = [
      // Without a policy the default mode holds.
      ["touch file", undefined, { mode: "read-only", denied: true, enforcement }],
      ["touch file", "workspace-write", { mode: "workspace-write", denied: false, enforcement }],
      ["touch ../file", "workspace-write", { mode: "workspace-write", denied: true, enforcement }],
      ["touch ../file", "danger-full-access", { mode: "danger-full-access", denied: false }],
    ];
    for (const [command, mode, sandbox] of cases) assert.deepEqual((await run(command, mode)).sandbox, sandbox);
    // Even the read-only mode must let a command open its own standard error by path.
    const { stderr } = await run("echo a > /dev/stderr", "read-only");
    assert.equal(stderr.text, "a\n");
  });

  test(`${rung}: a command can't pass itself off as a failed sandbox`, { skip }, async (t) => {
    const { run } = await start(t, { chain: [rung] });
    // Text and exit code imitate a failure of the runner itself. Standard output stays empty, so
    // without the status pipe runnerFailureOf would go by the signature and blame the sandbox.
    const [words, exitCode] = rung === "bwrap" ? ["bwrap: no namespace", 1] : ["kiv-landlock: no ruleset", 125];
    // Descriptor 3 must be closed here: the first echo then fails and the second one writes the
    // words. Were it open, standard error would stay empty. Its own error is hidden by redirecting
    // descriptor 2 first.
    const result = await run(`echo failed 2> /dev/null >&3 || echo ${words} >&2; exit ${exitCode}`, "read-only");
    assert.equal(result.stderr.text, `${words}\n`, "the status pipe isn't open in the command");
    assert.deepEqual([result.exitCode, result.sandbox], [exitCode, { mode: "read-only", denied: false, enforcement }]);
  });

  test(`${rung}: a shell that the sandbox can't start isn't taken for a failed command`, { skip }, async (t) => {
    const { execute } = await start(t, { chain: [rung] });
    // There is no bash on this PATH, so the failure comes before any command has run and must
    // reject instead of giving an exit code.
    const execution = await execute("true", "read-only", { env: { PATH: "/nowhere" } });
    await assert.rejects(execution.result(), { code: "SANDBOX_UNAVAILABLE", message: /Runner failure: .*bash/ });
  });

  test(`${rung}: nothing of a stopped command goes on`, { skip }, async (t) => {
    const { execute, workspaceRoot } = await start(t, { chain: [rung] });
    // The process id makes the argument this test's own: process 4321 looks for "sleep 1004321"
    // and finds no other sleep.
    const sleep = `sleep ${1_000_000 + process.pid}`;
    // One sleep is in the background, so stopping just the shell or its foreground child would
    // leave it behind.
    const execution = await execute(`${sleep} & ${sleep}`, "workspace-write", { timeoutMs: 300 });
    assert.equal((await execution.result()).timedOut, true);
    const { stdout } = spawnSync("ps", ["-eo", "stat=,args="], { encoding: "utf8" });
    // A state that starts with Z is passed over: that process has ended and merely waits to be
    // reaped.
    assert.doesNotMatch(stdout, new RegExp(`^[^Z].*${sleep}$`, "m"));

    // Some of these time out while the sandbox is still being set up, when there is no command to signal yet.
    for (let round = 0; round < 40; round += 1) {
      // The limits go from 1 to 10 ms, four rounds each: round 0 gets 1 ms, round 13 gets 4 ms.
      // The sleep outlasts them all.
      const early = await execute("sleep 3; touch late", "workspace-write", { timeoutMs: 1 + (round % 10) });
      assert.equal((await early.result()).timedOut, true);
      assert.deepEqual(readdirSync(workspaceRoot), []);
    }
  });
}

test("a directory that the sandbox hides isn't taken for a missing sandbox", { skip: RUNGS[0][2] }, async (t) => {
  const { execute } = await start(t, { chain: ["bwrap"] });
  // It exists on the host and lies outside the workspace, so bubblewrap can't change to it.
  const workdir = mkdtempSync("/tmp/kiv-bash-sandbox-");
  t.after(() => rmSync(workdir, { recursive: true }));
  const execution = await execute("pwd", "workspace-write", { workdir });
  await assert.rejects(execution.result(), {
    code: "SANDBOX_PREPARATION_FAILED",
    message: new RegExp(`^cannot run a command in "${workdir}": the sandbox hides this directory`),
  });
});

test("without a usable sandbox, nothing runs", async (t) => {
  const unusable = async () => "unusable" as const;
  // In turn: no sandbox service at all, a provider with nothing to try, and one whose probes both
  // fail whatever the host can do.
  const cases: (SandboxOverrides | undefined)[] = [
    undefined,
    { chain: [] },
    { platform: "linux", probes: { bwrap: unusable, landlock: unusable } },
  ];
  for (const overrides of cases) {
    const { run, workspaceRoot } = await start(t, overrides);
    await assert.rejects(run("touch marker", "workspace-write"), { code: "SANDBOX_UNAVAILABLE" });
    assert.equal(existsSync(join(workspaceRoot, "marker")), false);
  }
});

test("a sandbox that fails isn't taken for the command", async (t) => {
  // Here the runner can't even be spawned, so the error arrives through startFailure and not
  // through judge.
  const missing = await start(
    t,
    { chain: ["bwrap"] },
    {
      runnerCommand: ["/nowhere/wrap"],
      runnerFailureSignatures: ["wrap:"],
    },
  );
  await assert.rejects(missing.run("true"), { code: "SANDBOX_UNAVAILABLE", message: /Runner failure: .*ENOENT/ });

  // This runner does start, but prints a known signature and exits with 1 before any command runs.
  const failing = await start(
    t,
    { chain: ["bwrap"] },
    {
      runnerCommand: ["bash", "-c", "echo wrap: no namespace >&2; exit 1"],
      runnerFailureSignatures: ["wrap:"],
    },
  );
  await assert.rejects(failing.run("true"), {
    code: "SANDBOX_UNAVAILABLE",
    message: /Runner failure: wrap: no namespace$/,
  });
  // Although result() rejects, done resolves, and the record of the failure can still be read from
  // the execution.
  const execution = await failing.execute("true");
  await execution.done;
  assert.deepEqual(execution.sandbox, { mode: "read-only", denied: false, enforcement: "full", runnerFailed: true });

  // The same signature and exit code, but with something on standard output. That counts as a
  // command that ran, so exit code 1 is its own.
  const repeating = await start(
    t,
    { chain: ["bwrap"] },
    {
      runnerCommand: ["bash", "-c", "echo the log says:; echo wrap: no namespace >&2; exit 1"],
      runnerFailureSignatures: ["wrap:"],
    },
  );
  assert.equal((await repeating.run("true")).exitCode, 1);
});
