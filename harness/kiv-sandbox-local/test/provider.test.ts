/*
 * Checks which rung the provider picks, the argv it builds for each platform and how it cleans up.
 * `start` loads the plugin into a fresh context with overrides that stand for the machine, and
 * collects its warnings; `fakeAcl` supplies Windows grants that record their end and can be made
 * to fail. Most tests look at an argv or a verdict without running a command, but the status pipe
 * test and the Windows runner probe do start a process, with a Unix shell.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { existsSync, realpathSync } from "node:fs";
import { tmpdir } from "node:os";
import { test, type TestContext } from "node:test";
import type { SandboxPolicy } from "@quorvane-ai/kiv-sandbox-policy";
import { Context } from "@quorvane-ai/trellon";
import type { LocalSandboxProvider, ProbeResult, Rung, SandboxOverrides, WindowsAcl } from "../src/index.ts";
import { bwrapProfileArgs } from "../src/bubblewrap.ts";
import { seatbeltProfileArgs } from "../src/seatbelt.ts";
import { sandboxWith } from "./support.ts";

type Config = Parameters<typeof LocalSandboxProvider.Config.default>[0];

async function start(t: TestContext, overrides: SandboxOverrides, config?: Config) {
  const root = new Context();
  t.after(() => root.fiber.dispose());
  const warnings: unknown[] = [];
  // Has to be in place before the plugin loads, so that warnings from its start up to its disposal
  // are collected.
  root.logger = { ...root.logger, warn: (message) => void warnings.push(message), error: () => undefined };
  const host = root.plugin(sandboxWith(overrides), config);
  // Rejects when the config is invalid, which the test of faulty configs relies on.
  await host;
  return { provider: root.sandbox as LocalSandboxProvider, host, warnings };
}

const write: SandboxPolicy = { mode: "workspace-write", workspaceRoot: process.cwd() };

test("the first usable rung of the platform serves, and each is tried once at most", async (t) => {
  // Each case holds the platform, what its probes answer, the verdict and the rungs that are
  // probed, in order. On darwin the seatbelt probe would answer "unusable", so the verdict "full"
  // shows that it wasn't asked.
  const cases: [NodeJS.Platform, Partial<Record<Rung, ProbeResult>>, unknown, Rung[]][] = [
    ["linux", { bwrap: "full" }, { runner: "bwrap", enforcement: "full" }, ["bwrap"]],
    [
      "linux",
      { bwrap: "unusable", landlock: "partial" },
      { runner: "landlock", enforcement: "partial" },
      ["bwrap", "landlock"],
    ],
    ["linux", { bwrap: "unusable", landlock: "unusable" }, "unavailable", ["bwrap", "landlock"]],
    ["darwin", {}, { runner: "seatbelt", enforcement: "full" }, []],
    ["win32", {}, { runner: "windows-acl", enforcement: "partial" }, []],
    ["freebsd", {}, "unavailable", []],
  ];
  for (const [platform, answers, verdict, expectedProbes] of cases) {
    const probed: Rung[] = [];
    const probe = (rung: Rung) => async () => {
      probed.push(rung);
      return answers[rung] ?? "unusable";
    };
    const { provider } = await start(t, {
      platform,
      probes: { bwrap: probe("bwrap"), landlock: probe("landlock"), seatbelt: probe("seatbelt") },
    });
    // Both calls run at once and must share one round of probes: if each did its own, the second
    // case would record four entries and not two.
    assert.deepEqual(await Promise.all([provider.chainVerdict(), provider.chainVerdict()]), [verdict, verdict]);
    assert.deepEqual(probed, expectedProbes);
    if (verdict === "unavailable") {
      await assert.rejects(provider.confine(["true"], write), { code: "SANDBOX_UNAVAILABLE" });
    }
  }
});

test("the profiles of bubblewrap and seatbelt say what can be written to", () => {
  const readOnly = ["--ro-bind", "/", "/", "--dev", "/dev", "--unshare-pid", "--proc", "/proc", "--die-with-parent"];
  assert.deepEqual(bwrapProfileArgs("read-only", [], false), readOnly);
  // bwrap carries out its arguments in order. The empty /tmp comes before the binds, since it
  // would otherwise cover a writable root that lies in /tmp.
  assert.deepEqual(bwrapProfileArgs("workspace-write", ["/w"], false), [
    ...readOnly,
    "--tmpfs",
    "/tmp",
    "--bind",
    "/w",
    "/w",
  ]);

  // The last matching rule wins in such a profile, so the denial of all writes comes before the
  // exceptions.
  const forms = '(version 1) (allow default) (deny file-write*) (allow file-write* (literal "/dev/null"))';
  assert.deepEqual(seatbeltProfileArgs([]), ["-p", forms]);
  // The path `/a "b" \c` gets a backslash before each quote and before its own backslash. A bare
  // quote would end the string, and the rest of the path would be read as rules.
  assert.deepEqual(seatbeltProfileArgs(["/w", '/a "b" \\c']), [
    "-p",
    `${forms} (allow file-write* (subpath "/w") (subpath "/a \\"b\\" \\\\c"))`,
  ]);
});

test("on macOS, temporary files can be written to only along with the workspace", async (t) => {
  const { provider } = await start(t, { platform: "darwin" });
  const cases: [SandboxPolicy, string[]][] = [
    [{ ...write, mode: "read-only" }, []],
    [{ ...write, additionalWritableRoots: ["/usr"] }, [write.workspaceRoot, "/usr", "/tmp", tmpdir()]],
  ];
  for (const [policy, roots] of cases) {
    // Seatbelt compares physical paths, and on macOS /tmp is itself a link to /private/tmp.
    const profile = seatbeltProfileArgs(roots.map((root) => realpathSync(root)));
    const { argv } = await provider.confine(["ls", "-l"], policy);
    assert.deepEqual(argv, ["/usr/bin/sandbox-exec", ...profile, "--", "ls", "-l"]);
  }
});

test("on macOS, the status pipe tells that the command began, and is closed to it", async (t) => {
  const { provider } = await start(t, { platform: "darwin" });
  const command = ["sh", "-c", "echo failed >&3 || echo closed"];
  const { argv, hasStarted } = await provider.confine(command, write, undefined, { hasStatusPipe: true });
  // Drops sandbox-exec and its profile. What is left starts the command and reports on descriptor
  // 3, and can run without macOS.
  const [program = "", ...args] = argv.slice(argv.indexOf("--") + 1);
  const { output } = spawnSync(program, args, { stdio: ["ignore", "pipe", "ignore", "pipe"], encoding: "utf8" });
  // An empty status pipe means that the command never began.
  assert.deepEqual([output[1], hasStarted?.(output[3] ?? ""), hasStarted?.("")], ["closed\n", true, false]);
});

test("a configured runner takes the place of the platform's own, and needs texts by which its failures are known", async (t) => {
  const { provider } = await start(
    t,
    { platform: "linux" },
    { runnerCommand: ["/opt/wrap", "-x"], runnerFailureSignatures: ["wrap:"] },
  );
  const { argv, runnerFailureRules } = await provider.confine(["true"], { ...write, mode: "read-only" });
  // The configured runner gets bubblewrap's arguments after its own, so it has to understand them.
  assert.deepEqual(argv, ["/opt/wrap", "-x", ...bwrapProfileArgs("read-only", []), "--", "true"]);
  assert.deepEqual(runnerFailureRules, [{ fatalSignatures: ["wrap:"] }]);

  // A blank text is skipped when failures are classified, and one with a line break can't match,
  // since stderr is compared line by line.
  const faulty: [Config, RegExp][] = [
    [{ runnerFailureSignatures: ["x"] }, /runnerFailureSignatures requires runnerCommand/],
    [{ runnerCommand: ["x"] }, /runnerCommand requires at least one runnerFailureSignatures entry/],
    [{ runnerCommand: ["x"], runnerFailureSignatures: [" "] }, /entries must be non-empty single-line strings/],
    [{ runnerCommand: ["x"], runnerFailureSignatures: ["a\nb"] }, /entries must be non-empty single-line strings/],
    [{ probeTimeoutMs: 0 }, /probeTimeoutMs must be a positive finite number/],
  ];
  for (const [config, message] of faulty) await assert.rejects(start(t, {}, config), message);
});

/** Stands for Windows. Directories whose grant is to fail, or to fail at its end, say so in `faults`. */
function fakeAcl(faults: { grantTemporary?: Error; dispose?: Error } = {}, runnerInvocation = ["runner.exe"]) {
  const events: string[] = [];
  const grant = (writeSid: string) => ({
    writeSid,
    async dispose() {
      // Recorded before the fault, so that a disposal that fails shows up too.
      events.push(`dispose ${writeSid}`);
      if (faults.dispose) throw faults.dispose;
    },
  });
  const temporaries: string[] = [];
  const windowsAcl: WindowsAcl = {
    runnerInvocation,
    diagnosisSkill: { name: "acl", description: "d", content: "c" },
    grantWorkspace: async () => grant("S-W"),
    async grantTemporary(directory) {
      temporaries.push(directory);
      if (faults.grantTemporary) throw faults.grantTemporary;
      return grant("S-T");
    },
  };
  return { windowsAcl, events, temporaries };
}

test("on Windows, commands get grants that end with the provider, whatever fails", async (t) => {
  const acl = fakeAcl({ dispose: new Error("busy") });
  const { provider, host, warnings } = await start(t, { platform: "win32", windowsAcl: acl.windowsAcl });
  const confine = async (policy: SandboxPolicy) => (await provider.confine(["cmd"], policy)).argv;
  const { workspaceRoot } = write;
  // Commands that start together share one preparation, so both get the same temporary directory
  // and SIDs.
  const [first, second] = await Promise.all([confine(write), confine(write)]);
  const [temp = ""] = acl.temporaries;
  const options = ["--workspace", workspaceRoot, "--temp", temp, "--mode", "workspace-write"];
  assert.deepEqual(first, ["runner.exe", ...options, "--write-sid", "S-W", "--temp-write-sid", "S-T", "--", "cmd"]);
  assert.deepEqual(second, first);
  assert.equal((await confine({ ...write, mode: "read-only" })).includes("--write-sid"), false);
  assert.equal(existsSync(temp), true);

  await host.dispose();
  // One disposal for each grant, though three commands were confined, and the second takes place
  // although the first one failed.
  assert.deepEqual(acl.events, ["dispose S-W", "dispose S-T"]);
  assert.equal(existsSync(temp), false);
  assert.equal(warnings[0], "sandbox-local: windows-acl grant cleanup completed with 2 failure(s)");
  // The summary and two more, as many as there were failures.
  assert.equal(warnings.length, 3);
});

test("on Windows, a runner is tried out, and models are told how to examine it, unless it is somebody's own", async (t) => {
  const call = `--workspace ${tmpdir()} --temp ${tmpdir()} --mode read-only -- cmd /c exit 0`;
  for (const [expected, answer] of [
    [call, "partial"],
    ["another call", "unusable"],
  ] as const) {
    // bash takes `expected` as $0 and the provider's arguments as $*, so this runner exits with 0
    // only when it is called exactly as expected.
    const { windowsAcl } = fakeAcl({}, ["bash", "-c", `[ "$*" = "$0" ]`, expected]);
    const { provider } = await start(t, { platform: "win32", windowsAcl });
    assert.equal(await provider.probeRunner("windows-acl"), answer);
  }

  const { windowsAcl } = fakeAcl();
  for (const [config, skills] of [
    [{}, [{ ...windowsAcl.diagnosisSkill, source: "bundled" }]],
    [{ runnerCommand: ["own.exe"], runnerFailureSignatures: ["own:"] }, []],
  ] as const) {
    const registered: unknown[] = [];
    const { host } = await start(t, { platform: "win32", windowsAcl }, config as Config);
    // The service appears only after the provider has started, so registering has to wait for it
    // and can't be tried just once at the start.
    host.ctx.root.provide("skills", { register: (skill: unknown) => registered.push(skill) });
    await new Promise(setImmediate);
    assert.deepEqual(registered, skills);
  }
});

test("on Windows, a command doesn't run when its grants can't be made or there is no runner", async (t) => {
  const acl = fakeAcl({ grantTemporary: new Error("no right") });
  const failing = await start(t, { platform: "win32", windowsAcl: acl.windowsAcl });
  await assert.rejects(failing.provider.confine(["cmd"], write), {
    code: "SANDBOX_PREPARATION_FAILED",
    message: /^sandbox-local: windows-acl temporary directory grant failed: no right\. The command did not run; /,
  });
  assert.equal(existsSync(acl.temporaries[0] ?? ""), false);

  // An empty invocation means that there is no runner. The provider still starts, and the refusal
  // comes only when a command is to be confined.
  const without = await start(t, { platform: "win32", windowsAcl: fakeAcl({}, []).windowsAcl });
  assert.equal(await without.provider.probeRunner("windows-acl"), "unusable");
  await assert.rejects(without.provider.confine(["cmd"], write), { code: "SANDBOX_UNAVAILABLE" });
});
