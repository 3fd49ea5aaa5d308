import assert from "node:assert/strict";
import { once } from "node:events";
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { describe, test } from "node:test";
import { pathToFileURL } from "node:url";
import {
  AUTOUPGRADE_OFF_MARKER,
  CliArgumentError,
  cliSpawnSpec,
  decodeConsoleText,
  decoderLabel,
  ensureCliAutoUpgradeOff,
  isEntry,
  killTree,
  startTool,
} from "@plenvaro/core/command-line";

const files = new Set([
  String.raw`C:\Shop Tools\shopify.cmd`,
  String.raw`C:\bin\tool.exe`,
  String.raw`C:\bin\tool.cmd`,
  String.raw`.\x.exe`,
]);
const windows = {
  platform: "win32" as const,
  // Spelled as Windows itself spells them.
  env: {
    Path: String.raw`C:\none;"C:\Shop Tools";C:\bin`,
    PATHEXT: ".COM;.EXE;.BAT;.CMD",
    ComSpec: String.raw`C:\cmd.exe`,
  },
  exists: (path: string) => files.has(path),
};

describe("starting a command on Windows", () => {
  test("a batch script goes through the interpreter, every argument as it is", () => {
    const { command, args, windowsVerbatimArguments } = cliSpawnSpec(
      "shopify",
      ["theme", "a & b", "--store=x", "", String.raw`C:\my dir` + "\\"],
      windows,
    );
    assert.equal(command, String.raw`C:\cmd.exe`);
    assert.deepEqual(args.slice(0, 3), ["/d", "/s", "/c"]);
    assert.equal(args[3], String.raw`""C:\Shop Tools\shopify.cmd" theme "a & b" "--store=x" "" "C:\my dir\\""`);
    assert.equal(windowsVerbatimArguments, true);
  });

  test("what the interpreter would change is refused, and starts nothing", () => {
    for (const argument of ["100%", 'say "hi"', "a\nb"]) {
      assert.throws(
        () => cliSpawnSpec("shopify", [argument], windows),
        (error) => error instanceof CliArgumentError && error.argument === argument && error.message.endsWith(argument),
      );
    }
    assert.deepEqual(cliSpawnSpec("tool.exe", ["100%"], windows), {
      command: String.raw`C:\bin\tool.exe`,
      args: ["100%"],
    });
  });

  test("a path is never looked for elsewhere, and a missing tool keeps its name", () => {
    assert.equal(cliSpawnSpec(String.raw`.\x`, [], windows).command, String.raw`.\x.exe`);
    assert.equal(cliSpawnSpec("./tool", [], windows).command, "./tool");
    assert.equal(cliSpawnSpec("missing", [], windows).command, "missing");
  });
});

test("ending a tool ends what it has started", { skip: process.platform === "win32", timeout: 30_000 }, async () => {
  const env = { PATH: process.env.PATH };
  const child = startTool("sh", ["-c", "sleep 600 & echo started; wait"], {
    env,
    stdio: ["ignore", "pipe", "inherit"],
  });
  await once(child.stdout ?? assert.fail(), "data");
  killTree(child);
  // The inner program holds the pipe as well, so this comes only when both have ended.
  await once(child, "close");
});

test("on Windows the whole tree is ended, and a child that never started is only signalled", () => {
  const signals: unknown[] = [];
  const kill = (signal?: NodeJS.Signals | number) => signals.push(signal) > 0;
  const runs: unknown[] = [];
  const options = { platform: "win32" as const, env: {}, run: (...run: unknown[]) => runs.push(run) };
  killTree({ pid: 7, kill }, options);
  killTree({ kill } as Parameters<typeof killTree>[0], options);
  assert.deepEqual(runs, [[String.raw`C:\Windows\System32\taskkill.exe`, ["/PID", "7", "/T", "/F"]]]);
  assert.deepEqual(signals, ["SIGTERM"]);
});

test("console output is read in the encoding it has", () => {
  const gbk = Buffer.from([0xb5, 0xea, 0xc6, 0xcc]);
  const cases: [Buffer, number | undefined, string][] = [
    [gbk, 936, "店铺"],
    [Buffer.from("店铺"), 936, "店铺"],
    [Buffer.from([0x80, 0xe9]), 437, "€é"],
    [Buffer.from([0x41, 0xff]), 65001, "A\uFFFD"],
  ];
  for (const [bytes, codePage, text] of cases) assert.equal(decodeConsoleText(bytes, codePage), text);
  assert.deepEqual([1249, 1257, 1259].map(decoderLabel), [undefined, "windows-1257", undefined]);
});

test("a tool's self-update is switched off once for each home, and tried again after a failure", async (t) => {
  const directory = mkdtempSync(join(tmpdir(), "tool-home-"));
  t.after(() => rmSync(directory, { recursive: true }));
  const home = join(directory, "home");
  const runs: { args: readonly string[]; env: Record<string, unknown> }[] = [];
  let code = 1;
  const ensure = () =>
    ensureCliAutoUpgradeOff({
      spec: { autoupgrade_off: { config_args: ["config", "off"], env: { HOME: "/elsewhere", CI: "1" } } },
      home,
      env: { CI: "0", PATH: "/bin" },
      run: async (args, { env }) => {
        runs.push({ args, env });
        return { code };
      },
    });
  assert.equal(await ensure(), "failed");
  assert.equal(existsSync(join(home, AUTOUPGRADE_OFF_MARKER)), false);
  code = 0;
  assert.equal(await ensure(), "off");
  assert.equal(await ensure(), "already");
  assert.equal(runs.length, 2);
  assert.deepEqual([runs[0]?.env.HOME, runs[0]?.env.CI, runs[0]?.env.PATH], [home, "1", "/bin"]);
  assert.match(readFileSync(join(home, AUTOUPGRADE_OFF_MARKER), "utf8"), /^\d{4}-.*Z\n$/);
});

test("a module knows whether it is the program", () => {
  const url = pathToFileURL("/app/main.js").href;
  const links = (path: string) => (path === "/bin/tool" ? "/App/main.js" : path);
  assert.equal(isEntry("/app/main.js", url), true);
  assert.equal(isEntry("/bin/tool", url, links, "linux"), false);
  assert.equal(isEntry("/bin/tool", url, links, "win32"), true);
  assert.equal(isEntry("/not/there.js", url), false);
});
