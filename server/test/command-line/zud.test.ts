/*
 * Tests the helpers around the `zud` tool: finding and validating the list of pinned downloads,
 * turning its health check into rows, and running it. The first two work on files and values
 * alone, while the last starts real processes to see which variables reach them and how failures
 * come back.
 */
import assert from "node:assert/strict";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { daemonProtocolBehind, toChecks } from "../../src/command-line/zud/checks.ts";
import { defaultLockPath, platformKey, readLock } from "../../src/command-line/zud/lock.ts";
import { runZud } from "../../src/command-line/zud/run-zud.ts";
import { scratchDirectory } from "../../src/testing/index.ts";

test("the list of pinned downloads is found beside the release, and checked", (t) => {
  const root = scratchDirectory(t);
  const file = join(root, "rizuzorozova.lock.json");
  // `near` lies seven levels below the file and `far` eight, which marks how far up the search
  // goes: the first finds it, the second gets undefined.
  const [near, far] = [join(root, "1/2/3/4/5/6/7"), join(root, "1/2/3/4/5/6/7/8")];
  mkdirSync(far, { recursive: true });
  // A null in place of the assets is refused, while the empty object further down passes.
  writeFileSync(file, JSON.stringify({ cli: { version: "2.0.0", assets: null } }));
  assert.deepEqual([defaultLockPath(near), defaultLockPath(far)], [file, undefined]);
  assert.throws(() => readLock(file), { code: "invalid_input", message: `${file} 不是一份 RizuzorOzova 钉版本表` });
  writeFileSync(file, JSON.stringify({ cli: { version: "2.0.0", assets: {}, protocol: "2.1" } }));
  assert.equal(readLock(file).cli.version, "2.0.0");
  assert.throws(() => readLock(), { code: "not_implemented" });
  const keys = [platformKey("win32", "arm64"), platformKey("freebsd", "x64"), platformKey("darwin", "x64")];
  assert.deepEqual(keys, [undefined, undefined, "darwin-x64"]);
});

test("the health check is read leniently, and tells an outdated daemon", () => {
  // The null is dropped. The row without a name becomes "?" and gets its status from `ok`, and the
  // detail 3 is emptied because it isn't text.
  const rows = toChecks([
    null,
    { ok: false },
    { name: "daemon", ok: false, status: "warn", detail: 3, hint: "restart" },
  ]);
  assert.deepEqual(rows, [
    { name: "?", ok: false, status: "fail", detail: "" },
    { name: "daemon", ok: false, status: "warn", detail: "", hint: "restart" },
  ]);
  // Against 2.1, both 2.0 and 1.9 are behind, but 2.10 isn't. A version without a minor part, or a
  // pinned "latest", can't be compared and gives undefined.
  const cases: [string, string, string | undefined][] = [
    ["2.1", "daemon protocol 2.0", "2.0"],
    ["2.1", "Daemon Protocol 2.10", undefined],
    ["2.1", "runs; daemon protocol 1.9, fine", "1.9"],
    ["2.1", "Daemon Protocol 1", undefined],
    ["latest", "daemon protocol 1.9", undefined],
  ];
  for (const [pinned, detail, behind] of cases) {
    assert.equal(daemonProtocolBehind(toChecks([{ detail: "other" }, { detail }]), pinned), behind, detail);
  }
});

test("the tool runs without the server's settings and can't update itself; a failure is an exit code", async (t) => {
  // Set on this very process, since `runZud` takes no environment, and removed afterwards so that
  // other tests don't see it.
  process.env.PLENVARO_SECRET_OF_TEST = "x";
  t.after(() => delete process.env.PLENVARO_SECRET_OF_TEST);
  const script = "console.log([process.env.ZUD_AUTO_UPDATE, process.env.PLENVARO_SECRET_OF_TEST]); process.exit(3)";
  const { stdout, code } = await runZud(process.execPath, ["-e", script], 30_000);
  assert.deepEqual([stdout, code], ["[ 'off', undefined ]\n", 3]);
  assert.deepEqual(await runZud("/no/such/zud", [], 1_000), { stdout: "", code: 1 });
  // A directory can't be executed either, and it ends like the missing file: empty output and code
  // 1, without an exception. The script below never ends, so its limit of 100 ms gives the 1.
  assert.deepEqual(await runZud(import.meta.dirname, [], 1_000), { stdout: "", code: 1 });
  assert.equal((await runZud(process.execPath, ["-e", "setInterval(() => {}, 1000)"], 100)).code, 1);
});
