/*
 * Runs the real program in child processes and judges it from outside, by its status, its output
 * and the files it leaves. A test describes a profile as patch rows and plugin sources, which a
 * Machine writes into a temporary directory before anything is started there. The Machine also
 * remembers the processes begun through it, so that they are gone before the directory is removed.
 * The notice about a slow start is cut from the errors, since it depends only on how busy the
 * computer is.
 */
import assert from "node:assert/strict";
import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { mkdir, mkdtemp, readdir, readFile, realpath, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { test, type TestContext } from "node:test";

const PROGRAM = join(import.meta.dirname, "../../../kiv");
/** What a start says on a machine that is busy with other things. */
const SLOW_START = /^kiv: still waiting for .*\n/m;

/**
 * A numeric status is an exit code, a string the name of the signal that killed the process. So
 * 143 and "SIGTERM" are different endings: in the first case the program handled the signal and
 * exited by itself.
 */
interface Ending {
  readonly status: number | string;
  readonly stdout: string;
  readonly stderr: string;
}

/** A harness home with a profile "small" that runs the plugins given, and a project beside it. */
class Machine {
  readonly home: string;
  readonly project: string;
  readonly profile: string;
  /**
   * The clean-up kills and awaits what is listed here, so a process started past this list could
   * outlive its directory.
   */
  private readonly started: { child: ChildProcess; ending: Promise<Ending> }[] = [];

  /**
   * Only works out paths. The directories and files come from create, which is why nothing else
   * may construct a Machine.
   */
  private constructor(directory: string) {
    this.home = join(directory, "home");
    this.project = join(directory, "project");
    this.profile = join(this.home, "profiles/small");
  }

  static async create(t: TestContext, rows: string, plugins: Readonly<Record<string, string>>): Promise<Machine> {
    // The temporary directory may lie behind a symbolic link, as on macOS. Resolving it first
    // keeps the paths that tests build free of that link.
    const directory = await realpath(await mkdtemp(join(tmpdir(), "kiv-program-")));
    const machine = new Machine(directory);
    t.after(async () => {
      // After a failure, programs may still be running and writing there.
      for (const { child } of machine.started) child.kill("SIGKILL");
      // A kill only sends the signal. Waiting for the endings makes sure that no process still
      // writes into the tree while it is being removed.
      await Promise.all(machine.started.map(({ ending }) => ending));
      await rm(directory, { recursive: true, force: true });
    });
    await mkdir(machine.project);
    // Being recursive, this also creates the home itself, where tests later put files such as .env
    // and credentials.yml.
    await mkdir(machine.profile, { recursive: true });
    await writeFile(join(machine.profile, "package.json"), "{}");
    await writeFile(join(machine.profile, "trellon.patch.yml"), rows);
    // These come last, so a test can replace the empty package.json by passing one of its own.
    for (const [name, source] of Object.entries(plugins)) await writeFile(join(machine.profile, name), source);
    return machine;
  }

  /**
   * The given environment is spread last and so wins over the inherited one, and even over
   * KIV_HOME. Callers may await the ending alone, or use the child to send signals in between.
   */
  start(args: string[], environment: NodeJS.ProcessEnv = {}): { child: ChildProcess; ending: Promise<Ending> } {
    const child = spawn(PROGRAM, args, {
      cwd: this.project,
      env: { ...process.env, KIV_HOME: this.home, ...environment },
      stdio: ["ignore", "pipe", "pipe"],
    });
    const finish = async (): Promise<Ending> => {
      // The listener is attached in the same turn as the spawn, so even a very short run can't
      // exit unnoticed.
      const exit = once(child, "exit") as Promise<[number | null, string | null]>;
      // Both pipes are drained while the process runs. Waiting for the exit first could hang,
      // because a child blocks once a pipe that nobody reads is full.
      const [stdout, stderr, [code, signal]] = await Promise.all([text(child.stdout), text(child.stderr), exit]);
      return { status: code ?? signal ?? "", stdout, stderr: stderr.replace(SLOW_START, "") };
    };
    const run = { child, ending: finish() };
    this.started.push(run);
    return run;
  }
}

const FRONT_ROW = "- insert: [{ id: front, name: ./front.mjs }]\n";

test("a front end gets its arguments untouched, and its status becomes the program's", async (t) => {
  const machine = await Machine.create(t, FRONT_ROW, {
    "front.mjs": `export function apply(ctx) {
      ctx.effect(() => ctx.get("appReady").onReady(() => {
        process.stdout.write(JSON.stringify([ctx.get("appArgs"), ctx.get("profileContext").name, process.env.T_CITY]));
        ctx.get("appExit")(5);
      }));
    }`,
  });
  // Both files set the same variable, and the project's value has to win: the plugin prints
  // "project", not "home".
  await writeFile(join(machine.project, ".env"), "T_CITY=project\n");
  await writeFile(join(machine.home, ".env"), "T_CITY=home\n");
  // Only the profile's name is taken off the front. The "--" is passed on like any other argument
  // instead of being swallowed as a separator.
  const { status, stdout, stderr } = await machine.start(["small", "--json", "--", "-x"]).ending;
  assert.deepEqual([status, stderr], [5, ""]);
  assert.deepEqual(JSON.parse(stdout), [["--json", "--", "-x"], "small", "project"]);

  // Node reads this variable itself when it starts. The refusal comes with status 1, so the front
  // end's exit with 5 is never reached.
  await writeFile(join(machine.project, ".env"), "NODE_OPTIONS=--require=./evil.cjs\n");
  const refused = await machine.start(["small"]).ending;
  assert.equal(refused.status, 1);
  assert.match(refused.stderr, /^kiv: .*\.env sets "NODE_OPTIONS", which only the launching environment may set.*\n$/);
});

test("a signal stops the plugins before the process ends with its status", async (t) => {
  const machine = await Machine.create(t, FRONT_ROW, {
    "front.mjs": `export function apply(ctx) {
      const timer = setInterval(() => {}, 1000);
      ctx.effect(() => () => { clearInterval(timer); process.stdout.write("stopped"); });
      ctx.effect(() => ctx.get("appReady").onReady(() => process.stdout.write("ready ")));
    }`,
  });
  const { child, ending } = machine.start(["small"]);
  assert.ok(child.stdout);
  // Waiting for "ready " puts the signal after the start. An earlier one would interrupt the start
  // itself, which the next test covers.
  await once(child.stdout, "data");
  child.kill("SIGTERM");
  const { status, stdout } = await ending;
  // 143 is 128 plus 15, the number of SIGTERM. The word "stopped" is written by the plugin's
  // clean-up, which shows that it ran before the exit.
  assert.deepEqual([status, stdout], [143, "ready stopped"]);
});

test("a start that is interrupted ends without further words", async (t) => {
  const machine = await Machine.create(t, FRONT_ROW, {
    "front.mjs": `export function apply() {
      const timer = setInterval(() => {}, 1000);
      process.stdout.write("starting");
      return new Promise((finish) => process.once("SIGTERM", () => setImmediate(() => finish(clearInterval(timer)))));
    }`,
  });
  const { child, ending } = machine.start(["small"]);
  assert.ok(child.stdout);
  await once(child.stdout, "data");
  // The plugin's start is still pending here. Its own handler finishes it just after the signal,
  // so the start succeeds while the program is already ending, and that must not produce a
  // message.
  child.kill("SIGTERM");
  assert.deepEqual(await ending, { status: 143, stdout: "starting", stderr: "" });
});

test("a profile that comes to nothing is a failure", async (t) => {
  // Neither plugin keeps the event loop alive. The first has started and left nothing running, the
  // second waits for a promise that never settles, and each needs its own explanation.
  const cases: [string, RegExp][] = [
    ["export function apply() {}", /^kiv: profile "small" has nothing left to do, and no front end .*\n$/],
    [
      "export const apply = () => new Promise(() => {})",
      /^kiv: startup failed: it waits .* the start of front \(.*\n$/,
    ],
  ];
  await Promise.all(
    cases.map(async ([source, message]) => {
      // Each case has a machine of its own, so the two can run side by side.
      const { status, stderr } = await (await Machine.create(t, FRONT_ROW, { "front.mjs": source })).start(["small"])
        .ending;
      assert.equal(status, 1);
      assert.match(stderr, message);
    }),
  );
});

test("a reader that has gone ends the program quietly", async (t) => {
  const machine = await Machine.create(t, FRONT_ROW, {
    "front.mjs": `export function apply(ctx) {
      const timer = setInterval(() => process.stdout.write("line"), 10);
      ctx.effect(() => () => clearInterval(timer));
    }`,
  });
  for (const args of [["small"], ["--dump-config-schema", "small"]]) {
    // The command true exits without reading, which leaves the program writing into a closed pipe.
    // The shell reports the status on stderr, which the pipe doesn't touch, and sh takes the first
    // operand after the script as $0, here the program.
    const script = '{ "$0" "$@"; echo "status $?" >&2; } | true';
    const env = { ...process.env, KIV_HOME: machine.home };
    const { stderr } = spawnSync("sh", ["-c", script, PROGRAM, ...args], {
      cwd: machine.project,
      env,
      encoding: "utf8",
    });
    // Nothing but the shell's own line may remain, so an error message about the broken pipe would
    // fail here. The arguments tell which of the two runs it was.
    assert.equal(stderr.replace(SLOW_START, ""), "status 1\n", args.join(" "));
  }
});

test("a thread that a plugin starts gets the installation's packages, as the plugin does", async (t) => {
  const machine = await Machine.create(t, FRONT_ROW, {
    "front.mjs": `import { Worker } from "node:worker_threads";
      export function apply(ctx) {
        new Worker(new URL("thread.mjs", import.meta.url)).once("exit", (code) => ctx.get("appExit")(code));
      }`,
    "thread.mjs": `import { HarnessError } from "@quorvane-ai/kiv-error"; process.exit(HarnessError ? 7 : 1);`,
  });
  // The 7 goes from the thread's process.exit through the worker's exit event to appExit. It needs
  // the import to succeed, although the profile holds no packages itself.
  assert.deepEqual(await machine.start(["small"]).ending, { status: 7, stdout: "", stderr: "" });
});

test("a failure that reaches nobody is told once, and plugins are stopped before the process fails", async (t) => {
  const machine = await Machine.create(t, FRONT_ROW, {
    "front.mjs": `export function apply(ctx) {
      ctx.effect(() => () => process.stdout.write("stopped"));
      ctx.effect(() => ctx.get("appReady").onReady(() => {
        Promise.reject(Object.assign(new Error("first"), { header: "Bearer " + process.env.T_API_KEY }));
        Promise.reject(new Error("second"));
      }));
    }`,
  });
  // The variable's name ends in KEY, which makes its value count as a secret of the launch
  // environment, and it is long enough to be replaced.
  const { status, stdout, stderr } = await machine.start(["small"], { T_API_KEY: "sk-live-0123" }).ending;
  assert.deepEqual([status, stdout], [1, "stopped"]);
  // The key hangs on the error as an extra property and isn't part of its message, so masking has
  // to cover the whole dump of the error.
  assert.match(stderr, /^kiv: fatal load failure: Error: first\n[^]*Bearer \*/);
  assert.doesNotMatch(stderr, /second|sk-live/);
});

test("a front end that can't start fails the program, with a report that holds no secret", async (t) => {
  // The secrets of this test all begin with "sk-live", so one pattern at the end finds any of
  // them, whichever way it leaked.
  const secret = "sk-live-0123456789abcdef";
  // Two things go wrong at once: leaky-api-key throws, and headless waits for a vault that is
  // provided only in an isolated scope. The secrets come from a config field with the secret role,
  // a stored reference and a stored record.
  const machine = await Machine.create(
    t,
    `- insert:
    - { id: vault, name: ./vault.mjs, isolate: { vault: true } }
    - { id: store, name: "@quorvane-ai/kiv-credentials-local" }
    - { id: leaky-api-key, name: ./leaky.mjs }
    - { id: headless, name: ./front.mjs, config: { token: ${secret}, city: Bern } }
`,
    {
      "vault.mjs": `export function apply(ctx) {
        ctx.provide("vault", {});
        ctx.effect(() => () => ctx.logger.warn("vault closed"));
      }`,
      "leaky.mjs": `export const inject = ["credentials"];
        export async function apply({ credentials }) {
          const found = [(await credentials.resolve("T_STORED")).value, (await credentials.readRecord("a/b")).key];
          throw new Error("refused ${secret} " + found.join(" "));
        }`,
      // The schema library comes from the installation, since the profile has none.
      "front.mjs": `import { Schema } from "@quorvane-ai/plaxen";
        export const inject = ["vault"];
        export const Config = Schema.object({ token: Schema.string().role("secret").volatile(), city: Schema.string() });
        export function apply() {}`,
    },
  );
  const stored =
    "version: 1\nrefs: { T_STORED: sk-live-ref }\nrecords: { a/b: { kind: api-key, key: sk-live-record } }";
  await writeFile(join(machine.home, "credentials.yml"), stored, { mode: 0o600 });
  const { status, stderr } = await machine.start(["small"]).ending;
  assert.equal(status, 1);
  assert.match(stderr, /^kiv: startup failed: 1 required plugin did not activate\n/);
  // The three masked words are the token written into the message, the resolved reference and the
  // record's key.
  assert.match(stderr, /^ {2}leaky-api-key\n.*\n {4}Error: refused \*+ \*+ \*+\n/m);
  assert.match(stderr, /^ {2}headless \(required\) {2}vault$/m);
  const [name = ""] = await readdir(join(machine.home, "logs"));
  const file = join(machine.home, "logs", name);
  assert.ok(stderr.endsWith(`\nFull diagnostics: ${file}\n`));
  // The mask drops the file type bits that stat puts into the mode, leaving the permissions:
  // reading and writing for the owner alone.
  assert.equal((await stat(file)).mode & 0o777, 0o600);
  const report = await readFile(file, "utf8");
  assert.match(report, /visibility: 'other-scope'/);
  // The city has no secret role in the schema, so it stays readable beside the masked token.
  assert.match(report, /city: 'Bern'/);
  // The vault logs this only while it is being stopped, so the report must collect its log lines
  // after the teardown.
  assert.match(report, /warn: vault closed/);
  assert.doesNotMatch(report + stderr, /sk-live/);
});

test("a profile's schema describes its plugins, and comes also when a bundle is left out", async (t) => {
  // The package.json given here replaces the empty one and selects a bundle. The apply of front
  // throws, as the schema is to be had from the module's Config without a start.
  const machine = await Machine.create(t, `${FRONT_ROW}- { id: nobody, disabled: true }`, {
    "package.json": JSON.stringify({ kiv: { profile: { bundles: ["far"] } } }),
    "front.mjs": `import { Schema } from "@quorvane-ai/plaxen";
      export const Config = Schema.object({ city: Schema.string().description("Where it is.") });
      export function apply() { throw new Error("started"); }`,
  });
  const bundle = join(machine.profile, "node_modules/far");
  await mkdir(bundle, { recursive: true });
  // The bundle names aix as its only platform, so on other systems it has to be left out.
  await writeFile(join(bundle, "package.json"), '{ "kiv": { "bundle": { "patch": "x", "platforms": ["aix"] } } }');
  // The two streams are judged apart: stdout is still one valid JSON document, while the status 1
  // and stderr tell of the bundle that is absent from it.
  const { status, stdout, stderr } = await machine.start(["--dump-config-schema", "small"]).ending;
  assert.match(JSON.stringify(JSON.parse(stdout)), /"city":\{"description":"Where it is\."/);
  assert.equal(status, 1);
  assert.match(
    stderr,
    /^kiv: error: Selected profile bundle "far" could not be loaded; .*\nkiv: warning: .*"nobody".*\n$/m,
  );
});

/**
 * On Linux this is false and the test runs. Elsewhere it is the text that the runner gives as the
 * reason for skipping.
 */
const withoutLandlock = process.platform !== "linux" && "Landlock is a part of Linux";

// By default Node opens its inspector on SIGUSR1. The output joins the exit status of the kill, 0,
// with the mask of pending signals without its leading zeros: signal 10 is bit 9, and 1 shifted by
// 9 is 0x200.
test("a confined command's SIGUSR1 opens no debugger", { skip: withoutLandlock }, async (t) => {
  const machine = await Machine.create(t, FRONT_ROW, {
    "front.mjs": `import { LocalSandboxProvider } from "@quorvane-ai/kiv-sandbox-local";
      import { spawnSync } from "node:child_process";
      import { readFileSync } from "node:fs";
      export async function apply(ctx) {
        const sandbox = new LocalSandboxProvider(ctx, LocalSandboxProvider.Config({}), { chain: ["landlock"] });
        const policy = { mode: "read-only", workspaceRoot: process.cwd() };
        const { argv } = await sandbox.confine(["sh", "-c", "kill -USR1 " + process.pid], policy);
        const { status } = spawnSync(argv[0], argv.slice(1));
        process.stdout.write(status + " " + /^ShdPnd:\\s0*(.+)/m.exec(readFileSync("/proc/self/status", "utf8"))[1]);
        ctx.effect(() => ctx.get("appReady").onReady(() => ctx.get("appExit")(0)));
      }`,
  });
  // The signal (bit 0x200) has arrived and stays pending: no handler ever gets it.
  assert.deepEqual(await machine.start(["small"]).ending, { status: 0, stdout: "0 200", stderr: "" });
});

test("two first starts in one home make one profile", async (t) => {
  const machine = await Machine.create(t, "", {});
  const dump = ["--from-default-profile", "headless", "--dump-default-config", "fresh"];
  // Both processes are started before either is awaited, so they compete to create the profile
  // "fresh". The loser must not complain: each has to exit with 0, an empty stderr and the
  // complete beginning of the dump.
  const endings = await Promise.all([machine.start(dump).ending, machine.start(dump).ending]);
  for (const { status, stdout, stderr } of endings) {
    assert.deepEqual([status, stderr], [0, ""]);
    assert.match(stdout, /^# == @quorvane-ai\/kiv-bundle-headless\n- id: /);
  }
});
