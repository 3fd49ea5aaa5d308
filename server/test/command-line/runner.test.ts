/*
 * Tests the command line feature's parts without a server. The first tests give fixed text, errors
 * and variables to functions that read login output, name npm's failures, choose which copy to run
 * and build its environment. The later ones start real processes: the job runner with its logins
 * kept in memory, the question for the console's code page, and `runTool` with programs that
 * outlive their parent or print too much.
 */
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { FixedClock } from "@plenvaro/kernel";
import { NpmRuntimeError } from "@plenvaro/core/command-line";
import { loginFailure, parseLoginLine } from "../../src/command-line/jobs/login-output.ts";
import { npmFetchFailure, npmInstallFailure, reasonIn } from "../../src/command-line/jobs/failures.ts";
import { createPlatformCliRunner } from "../../src/command-line/jobs/runner.ts";
import { LOGINS_FORM, PlatformCliLoginStore } from "../../src/command-line/login-store.ts";
import { cliInvocation, privateCliEntry } from "../../src/command-line/private-install.ts";
import { runEnv } from "../../src/command-line/run-env.ts";
import { askedFor } from "../../src/command-line/running/code-page.ts";
import { runTool } from "../../src/command-line/running/run-tool.ts";
import { type CliTool, SHOPIFY_CLI } from "../../src/command-line/tools.ts";
import { scratchDirectory, START_TIME, until } from "../../src/testing/index.ts";
import { isAlive } from "./is-alive.ts";

test("what a login prints is read line by line, and a failed one has a reason", () => {
  const lines: [string, unknown][] = [
    ["  Opened link (https://a.example/x?y=1).", { url: "https://a.example/x?y=1", opened: true }],
    ['see "https://a.example/x">', { url: "https://a.example/x" }],
    ["User verification code: ABCD-EFGH", { code: "ABCD-EFGH" }],
    ["Verification code AB", {}],
    ["Press any key to go on", { pressKey: true }],
  ];
  for (const [line, seen] of lines) assert.deepEqual(parseLoginLine(line), seen, line);
  // The order of the output doesn't decide: "Access denied" wins although the line about expiry
  // comes first.
  const failures: [string[], string][] = [
    [["The code has expired", "Access denied"], "denied"],
    [["Your code expired", "ENOTFOUND"], "expired"],
    [["connect ECONNREFUSED 1.2.3.4"], "network"],
    [["TypeError: Fetch failed"], "network"],
    [["oh no"], "failed"],
  ];
  for (const [output, failure] of failures) assert.equal(loginFailure(output), failure);
});

test("a failure of npm's is told apart by its cause", () => {
  // Nests the code two causes deep, the way Node's `fetch` reports a failed connection, so the
  // reader has to walk down the chain to find it.
  const caused = (code?: string) => ({
    cause: new TypeError("fetch failed", { cause: Object.assign(new Error("x"), { code }) }),
  });
  // The kind of the error decides first and the code refines it: within "disk", ENOSPC means a
  // full disk and EXDEV counts as a matter of permission. A plain `Error` stays "failed" even with
  // ECONNREFUSED, though the code is still given as detail.
  const cases: [unknown, unknown][] = [
    [new NpmRuntimeError("", "network", caused("ECONNREFUSED")), { code: "network", detail: "ECONNREFUSED" }],
    [new NpmRuntimeError("", "network", caused()), { code: "network" }],
    [new NpmRuntimeError("", "disk", caused("ENOSPC")), { code: "disk_full", detail: "ENOSPC" }],
    [new NpmRuntimeError("", "disk", caused("EXDEV")), { code: "permission", detail: "EXDEV" }],
    [new Error("x", caused("ECONNREFUSED")), { code: "failed", detail: "ECONNREFUSED" }],
  ];
  for (const [error, failure] of cases) assert.deepEqual(npmFetchFailure(error), failure);
  const output = [
    "npm http fetch",
    "npm error code EAI_AGAIN",
    "npm error errno 1",
    "npm error why",
    "npm error A log",
  ];
  // The code line gives the kind of failure, while the reason shown is the line with words in it,
  // not the code, the errno or the pointer to a log.
  assert.deepEqual([npmInstallFailure(output), reasonIn(output)], ["network", "npm error why"]);
});

test("the private copy is run where it is whole, else the one on the PATH", () => {
  const home = "C:\\tools\\shopify\\node_modules\\@shopify\\cli";
  // The file system is replaced by a list of existing paths and one manifest, and the platform is
  // passed in, so Windows paths can be tested anywhere.
  const entryOf = (manifest: string, files = [`${home}\\package.json`, `${home}\\bin\\run.js`]) =>
    privateCliEntry(
      "C:\\tools",
      SHOPIFY_CLI,
      (path) => files.includes(path),
      () => manifest,
      "win32",
    );
  assert.equal(entryOf('{"bin": {"shopify": "./bin/run.js"}}'), `${home}\\bin\\run.js`);
  assert.equal(entryOf('{"bin": "bin/run.js"}'), `${home}\\bin\\run.js`);
  // No entry for this command, an empty path, a manifest that doesn't parse, and a file that
  // doesn't exist: each makes the copy unusable, without throwing.
  for (const broken of ['{"bin": {"other": "bin/run.js"}}', '{"bin": ""}', "{", '{"bin": "gone.js"}']) {
    assert.equal(entryOf(broken), undefined, broken);
  }
  const system = { command: "shopify", prefix: [], source: "system" };
  assert.deepEqual(cliInvocation(undefined, "/node", SHOPIFY_CLI), system);
  assert.deepEqual(cliInvocation("/none", "/node", SHOPIFY_CLI), system);
});

test("a run gets the variables that its action needs, and no others", () => {
  const given = {
    PATH: "/bin",
    HOME: "/home/a",
    HTTPS_PROXY: "http://proxy",
    AWS_SECRET: "x",
    npm_config_prefix: "/usr",
  };
  const envFor = (action: "version" | "install" | "login", isInShell = false) =>
    runEnv(SHOPIFY_CLI, given, { action, execPath: "/opt/node", toolsDir: "/tools", isInShell });
  // The comparison is exact, so the proxy, the secret and npm's prefix are all kept from a version
  // check. The directory of `execPath` goes in front of the PATH: `/opt/node` and `/bin` give
  // `/opt:/bin`.
  assert.deepEqual(envFor("version"), {
    HOME: "/home/a",
    PATH: "/opt:/bin",
    CI: "1",
    NO_COLOR: "1",
    SHOPIFY_CLI_NO_ANALYTICS: "1",
  });
  const { CI, HTTPS_PROXY } = envFor("login");
  assert.deepEqual([CI, HTTPS_PROXY], [undefined, "http://proxy"]);
  // Run through a shell, the PATH stays as given.
  const install = envFor("install", true);
  assert.deepEqual([install.PATH, install.npm_config_cache], ["/bin", join("/tools", "npm-cache")]);
  assert.equal(Object.values(envFor("install")).includes("x"), false);
});

test("a job that can't be done isn't begun, and each tool has its own", async (t) => {
  const directory = scratchDirectory(t);
  let logins = LOGINS_FORM.initial;
  // Stands in for the file of logins; the last assertion of this test reads the same variable.
  const file = { read: () => logins, write: (value: typeof logins) => void (logins = value) };
  const runner = createPlatformCliRunner({
    homeOf: ({ id }) => join(directory, id),
    env: async () => ({ PATH: process.env.PATH }),
    logins: new PlatformCliLoginStore(file),
    clock: new FixedClock(START_TIME),
    cleaner: () => (line) => line,
  });
  t.after(() => runner.close());
  const sleeper = { id: "a", name: "A", bin: process.execPath, npm: "a", version_args: [] };
  // Keeps node running until it is ended, so that tool "a" still has its job while the others are
  // tried.
  const login_args = ["-e", "setInterval(() => {}, 1000)"];
  assert.throws(() => runner.start(sleeper, "login"), { code: "not_supported", message: "这个 CLI 不支持一键登录" });
  assert.throws(() => runner.start(sleeper, "install"), { code: "unavailable", message: "没有数据目录，装不了" });
  const view = runner.start({ ...sleeper, login_args }, "login");
  // `start` returns before the process is there, yet the job already counts: the next call is
  // refused as a conflict.
  assert.deepEqual([view.phase, view.log], ["preparing", []]);
  assert.throws(() => runner.start({ ...sleeper, login_args }, "login"), {
    code: "conflict",
    message: "上一件还没做完",
  });

  const finished = async (tool: CliTool) => {
    // Runs a login to its end and returns the job, which the runner still knows after it has
    // finished.
    await new Promise<void>((onFinished) => runner.start(tool, "login", { onFinished }));
    return runner.job(tool.id) ?? assert.fail();
  };
  // Tool "a" is still busy, so this also shows that a job blocks only its own tool. A program that
  // can't be found ends the job with a line that says so, instead of throwing.
  const missing = await finished({ ...sleeper, id: "b", bin: "no-such-tool", login_args });
  assert.deepEqual([missing.phase, missing.code, missing.log], ["failed", "failed", ["这台机器上没有 A，先装上"]]);
  // One that prints without end, and without a line break, is ended.
  const flood = ["-e", "const text = 'x'.repeat(65536); for (;;) require('fs').writeSync(1, text)"];
  assert.equal((await finished({ ...sleeper, id: "c", login_args: flood })).phase, "failed");
  await runner.cancel("a");
  assert.equal(runner.job("a")?.phase, "cancelled");
  // Failed and cancelled logins must not be recorded as confirmed.
  assert.deepEqual(logins.confirmed, {});
});

test(
  "the console's code page is the number in the interpreter's answer",
  { skip: process.platform === "win32" },
  async (t) => {
    const program = join(scratchDirectory(t), "chcp");
    writeFileSync(program, "#!/bin/sh\necho '活动代码页: 936'\n", { mode: 0o755 });
    // The label before the number depends on the system's language, so only the digits count.
    assert.equal(await askedFor(program), 936);
    assert.equal(await askedFor("/no/such/program"), undefined);
  },
);

test(
  "a program that a tool leaves behind doesn't hold up its end, and ends with it",
  { skip: process.platform === "win32" },
  async () => {
    const env = { PATH: process.env.PATH };
    // The shell prints the id of `sleep` and exits, but `sleep` has inherited its output and would
    // keep that open for ten minutes. The run must still end as "exited" with code 0, not at the
    // timeout.
    const run = await runTool("sh", ["-c", "sleep 600 & echo $!"], { env, timeoutMs: 5_000, maxBytes: 10 });
    assert.deepEqual([run.end, run.stderr], [{ how: "exited", code: 0 }, ""]);
    await until(() => !isAlive(Number(run.stdout)));
    const chatty = await runTool("sh", ["-c", "while :; do echo more; done"], { env, timeoutMs: 60_000, maxBytes: 10 });
    // Each line is five bytes, so two fill the limit of ten. The run is ended there, long before
    // its timeout, and keeps what fitted.
    assert.deepEqual([chatty.end.how, chatty.stdout], ["cancelled", "more\nmore\n"]);
  },
);
