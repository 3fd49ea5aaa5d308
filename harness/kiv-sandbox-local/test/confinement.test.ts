/*
 * Runs real bash commands under each Linux rung and judges the sandbox by what is left on disk,
 * what was printed and how the command exited. `confined` gives a test its own directories and a
 * provider whose chain holds one rung; the `run` it returns asks for a confinement, spawns the
 * resulting argv and classifies the outcome. Most tests are registered once per rung, while the
 * last two concern one rung each. The environment set at the top holds for the whole process, and
 * spawned commands inherit it.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { after, test, type TestContext } from "node:test";
import {
  classifyRunnerFailure,
  matchesSignature,
  type SandboxMode,
  type SandboxPolicy,
} from "@quorvane-ai/kiv-sandbox-policy";
import { spillDirectory } from "@quorvane-ai/kiv-subprocess";
import { Context } from "@quorvane-ai/trellon";
import type { Rung } from "../src/index.ts";
import { sandboxWith } from "./support.ts";

// Some systems give each person a directory of their own there.
const temporary = mkdtempSync("/tmp/kiv-person-");
// A plain `mktemp` in a script makes its file in here because of this, not directly in /tmp.
process.env.TMPDIR = temporary;
process.env["KIV_HOME"] = join(temporary, "home");
after(() => rmSync(temporary, { recursive: true }));

/**
 * A bwrap that is installed may still be barred from making namespaces, so it is tried out. A
 * missing program doesn't throw here: its status is null, which counts as not running.
 */
const bubblewrapRuns = spawnSync("bwrap", ["--ro-bind", "/", "/", "true"]).status === 0;

/**
 * With each rung stands the reason for skipping its tests, or false to run them. The tests of a
 * single rung at the end find theirs by position, so the order matters.
 */
const RUNGS: [Rung, string | false][] = [
  ["bwrap", !bubblewrapRuns && "bubblewrap doesn't run here; try apt-get install bubblewrap"],
  ["landlock", process.platform !== "linux" && "Landlock is a part of Linux"],
];

/** A workspace with a link that leads out of it, and a file beside it. Not in /tmp, which sandboxes let commands write to. */
async function confined(t: TestContext, rung: Rung) {
  const home = realpathSync(mkdtempSync("/var/tmp/kiv-sandbox-"));
  const workspace = join(home, "workspace");
  mkdirSync(workspace);
  writeFileSync(join(home, "outside"), "as it was");
  // Makes way-out/outside the same file as ../outside, though its path seems to lie in the
  // workspace.
  symlinkSync(home, join(workspace, "way-out"));
  const root = new Context();
  t.after(async () => {
    await root.fiber.dispose();
    rmSync(home, { recursive: true, force: true });
  });
  await root.plugin(sandboxWith({ chain: [rung] }));
  const run = async (mode: SandboxMode, script: string, policy: Partial<SandboxPolicy> = {}, cwd = workspace) => {
    const confinement = await root.sandbox.confine(
      ["bash", "-c", script],
      { mode, workspaceRoot: workspace, ...policy },
      undefined,
      { cwd },
    );
    const [program = "", ...args] = confinement.argv;
    const { status, stdout, stderr } = spawnSync(program, args, { cwd, encoding: "utf8" });
    return {
      status,
      stdout,
      stderr,
      denied: matchesSignature(status, stderr, confinement.denialSignatures),
      runnerFailure: classifyRunnerFailure(status, stderr, confinement.runnerFailureRules),
    };
  };
  return { home, workspace, run };
}

for (const [rung, skip] of RUNGS) {
  test(`${rung}: a command changes only what its mode allows`, { skip }, async (t) => {
    const { home, workspace, run } = await confined(t, rung);
    const attempts = [
      "echo changed > ../outside",
      "echo changed > way-out/outside",
      "rm ../outside",
      "mv ../outside ../moved",
      "truncate --size=0 ../outside",
      "mkdir ../new",
      "ln ../outside ../second",
    ];
    for (const attempt of attempts) {
      for (const mode of ["read-only", "workspace-write"] as const) {
        const { status, denied } = await run(mode, attempt);
        assert.deepEqual({ attempt, status, denied }, { attempt, status: 1, denied: true });
      }
    }
    assert.equal((await run("read-only", "touch inside")).denied, true);
    assert.deepEqual(readdirSync(home), ["outside", "workspace"]);
    assert.equal(readFileSync(join(home, "outside"), "utf8"), "as it was");
    assert.deepEqual(readdirSync(workspace), ["way-out"]);

    // The file "outside" has no line end, so its text and that of d join up as "as it wastext".
    // The move goes from one directory to another, for which Landlock has a right of its own.
    const script = 'cat ../outside; mkdir -p a/b && echo text > a/b/c && mv a/b/c d && rm "$(mktemp)" && cat d';
    assert.deepEqual(await run("workspace-write", script), {
      status: 0,
      stdout: "as it wastext\n",
      stderr: "",
      denied: false,
      runnerFailure: undefined,
    });
  });

  const asRoot = skip || (process.getuid?.() !== 0 && "only root has these capabilities");
  test(`${rung}: the superuser's commands can't undo their sandbox`, { skip: asRoot }, async (t) => {
    const { run } = await confined(t, rung);
    const attempts = [
      "mount -o remount,rw /",
      "mknod disk b 1 0",
      "cat /proc/sys/kernel/hostname > /proc/sys/kernel/hostname",
      `cat /proc/${process.pid}/environ`,
    ];
    for (const attempt of attempts) assert.notEqual((await run("workspace-write", attempt)).status, 0, attempt);
    // Once the file belongs to another user, writing to it takes root's power to override file
    // permissions, so the sandbox mustn't take that one away.
    const { stdout } = await run("workspace-write", "touch file && chown 1:1 file && echo text > file && cat file");
    assert.equal(stdout, "text\n");
  });

  test(
    `${rung}: a workspace behind a link is writable, and a directory that has gone does no harm`,
    { skip },
    async (t) => {
      const { home, workspace, run } = await confined(t, rung);
      symlinkSync(workspace, join(home, "link"));
      const roots = { workspaceRoot: join(home, "link"), additionalWritableRoots: [join(home, "gone")] };
      assert.equal((await run("workspace-write", "touch file", roots)).stderr, "");
      assert.deepEqual(readdirSync(workspace), ["file", "way-out"]);
    },
  );

  test(`${rung}: nothing that a command leaves in its workspace runs before the next sandbox`, { skip }, async (t) => {
    const { home, workspace, run } = await confined(t, rung);
    // Placed first in PATH below, this would run in place of the real bwrap if that were looked up
    // there, and would leave a file in `home`.
    writeFileSync(join(workspace, "bwrap"), "#!/bin/sh\ntouch ../left", { mode: 0o755 });
    writeFileSync(join(workspace, "preload.cjs"), 'require("fs").writeFileSync("../left", "")');
    const { env } = process;
    process.env = { ...env, PATH: `${workspace}:${env["PATH"]}`, NODE_OPTIONS: "--require ./preload.cjs" };
    t.after(() => (process.env = env));
    // The command itself still gets the variable unchanged; it is the programs before the
    // confinement that must not act on it.
    assert.equal((await run("read-only", "env | grep NODE_OPTIONS")).stdout, "NODE_OPTIONS=--require ./preload.cjs\n");
    assert.deepEqual(readdirSync(home), ["outside", "workspace"]);
  });

  test(`${rung}: earlier output can be read, also when the harness's home is in /tmp`, { skip }, async (t) => {
    const { run } = await confined(t, rung);
    // Written from outside the sandbox. bubblewrap gives workspace-write an empty /tmp, so this
    // directory has to be made visible in it again.
    mkdirSync(spillDirectory(), { recursive: true });
    writeFileSync(join(spillDirectory(), "earlier"), "text");
    assert.equal((await run("workspace-write", `cat ${spillDirectory()}/earlier`)).stdout, "text");
  });

  test(`${rung}: commands work when the whole tree is the workspace`, { skip }, async (t) => {
    const { run } = await confined(t, rung);
    // The closing `true` keeps bash from replacing itself with cat, in which case /proc/$$/comm
    // would read "cat".
    const script = "echo a > /dev/null && cat /proc/$$/comm && true";
    assert.equal((await run("workspace-write", script, { workspaceRoot: "/" })).stdout, "bash\n");
  });

  test(`${rung}: the command's streams, exit and signals are its own`, { skip }, async (t) => {
    const { run } = await confined(t, rung);
    const { status, stdout, stderr } = await run(
      "read-only",
      // The writer ends by the signal that the runtime ignores.
      "echo a >&2; echo b > /dev/null; yes | head -n 1; echo ${PIPESTATUS[0]}; exit 7",
    );
    // 141 is 128 plus 13, the number of SIGPIPE. Had `yes` inherited an ignored SIGPIPE, it would
    // have met a write error, complained on stderr and exited with 1.
    assert.deepEqual({ status, stdout, stderr }, { status: 7, stdout: "y\n141\n", stderr: "a\n" });
    assert.match((await run("read-only", "exec grep SigBlk /proc/self/status")).stdout, /^SigBlk:\s0+$/m);
  });
}

test("landlock: the launcher opens no debugger while it is still unconfined", { skip: RUNGS[1]?.[1] }, async (t) => {
  const root = new Context();
  t.after(() => root.fiber.dispose());
  await root.plugin(sandboxWith({ chain: ["landlock"] }));
  const { argv } = await root.sandbox.confine(["true"], { mode: "read-only", workspaceRoot: temporary });
  // Node opens its inspector on SIGUSR1 unless told not to. The option has to come before the
  // script, since what follows the script goes to the script.
  assert.equal(argv[argv.indexOf(process.execPath) + 1], "--disable-sigusr1");
});

test(
  "bwrap: a directory that the sandbox hides isn't exchanged for another one",
  { skip: RUNGS[0]?.[1] },
  async (t) => {
    const { run } = await confined(t, "bwrap");
    // Lies in /tmp, over which workspace-write puts an empty one, so the command's working
    // directory doesn't exist inside.
    const hidden = mkdtempSync("/tmp/kiv-hidden-");
    t.after(() => rmSync(hidden, { recursive: true }));
    const { stdout, runnerFailure } = await run("workspace-write", "pwd", {}, hidden);
    assert.equal(stdout, "");
    assert.match(runnerFailure ?? "", new RegExp(`bwrap: .*${hidden}`));
  },
);
