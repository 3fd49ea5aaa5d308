/*
 * Tests the parts that install and watch a local runtime, mostly as tables of input and expected
 * result. The parsers come first, because the status is worked out from what they return. Then
 * come the status, the encryption check, version ranges, the address and the card that offers a
 * service. The last test uses a real temporary directory to try removal and the loading check.
 */
import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { existsSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { describe, test } from "node:test";
import { connectBaseUrl, DEFAULT_CONNECT_URL } from "@plenvaro/connect-adapter/address";
import {
  type ConnectCardInput,
  connectCardGating,
  createRevevConnectorInstaller,
  defaultVerify,
  localRuntimeLayout,
  localStatus,
  nodeVersionSatisfies,
  parseControlFile,
  parseCurrentFile,
  parseSupervisorFile,
  readHealthEncryption,
  type RuntimeState,
} from "@plenvaro/connect-adapter/runtime";

/**
 * An empty `installed_at` is what the parser gives when the file has none, so this also serves as
 * an expected value.
 */
const live = { version: "1.0.0", installed_at: "" };
const supervisor = { state: "starting", port: 1, attempts: 0, updated_at: "" } as const;

describe("the three files", () => {
  test("what can't be used counts as absent", () => {
    // `previous` is dropped because it equals the version: there would be nothing to go back to.
    assert.deepEqual(parseCurrentFile({ version: "1.0.0", previous: "1.0.0" }), live);
    assert.equal(parseCurrentFile({ version: "../1.0.0" }), undefined);
    // A bad counter falls back to 0 and the rest of the file still counts, whereas an unknown
    // `desired` below makes the whole file count as absent.
    for (const restart_seq of [-1, 1.5, "2"]) {
      assert.deepEqual(parseControlFile({ desired: "run", restart_seq }), {
        desired: "run",
        restart_seq: 0,
        updated_at: "",
      });
    }
    assert.equal(parseControlFile({ desired: "pause" }), undefined);
    assert.equal(parseSupervisorFile({ state: "running" }), undefined);
    assert.equal(parseSupervisorFile([]), undefined);
    // The error text is cut to 300 characters, so a long output can't swell the status.
    assert.equal(parseSupervisorFile({ ...supervisor, last_error: "x".repeat(500) })?.last_error?.length, 300);
  });

  test("a version is never a way out of the directory", () => {
    const layout = localRuntimeLayout("/data");
    // The first two would lead out of the version's directory; the others are names that don't
    // have the form of a version, as `1.0` lacks its third number.
    for (const name of ["..", "1.0.0/..", "1.0", ".npm-cache"]) {
      assert.throws(() => layout.versionDir(name), { message: `不是一个版本号：${name}` });
    }
  });
});

test("the status follows from what is installed, wished for and seen", () => {
  const job = { phase: "installing", version: "1.0.0", started_at: "", fetched: 0, total: 1 } as const;
  const failed = { ...job, phase: "failed" } as const;
  // Each row holds the state, what was seen of the runtime and the expected status. A running
  // installation outweighs a ready runtime, and a wish to stop does so too. A failed installation
  // is an error when nothing is installed, but doesn't hide the stopped runtime in the fourth row.
  // Backoff passes for starting at 2 attempts and becomes an error at 3.
  const cases: [RuntimeState, Parameters<typeof localStatus>[1], string][] = [
    [{ job, current: live }, "ready", "downloading"],
    [{ job: failed }, undefined, "error"],
    [{}, undefined, "not_installed"],
    [{ job: failed, current: live, desired: "stop" }, "ready", "stopped"],
    [{ current: live }, "ready", "ready"],
    [{ current: live }, "unhardened", "error"],
    [{ current: live }, undefined, "starting"],
    [{ current: live, supervisor: { ...supervisor, state: "failed" } }, undefined, "error"],
    [{ current: live, supervisor: { ...supervisor, state: "backoff", attempts: 2 } }, undefined, "starting"],
    [{ current: live, supervisor: { ...supervisor, state: "backoff", attempts: 3 } }, undefined, "error"],
    [{ current: live, supervisor: { ...supervisor, state: "stopped" } }, undefined, "stopped"],
  ];
  for (const [state, hardened, status] of cases) assert.equal(localStatus(state, hardened), status);
});

test("only a health answer that says so counts as encrypted", () => {
  // When two fields disagree, the one that denies encryption wins. Undefined means that the answer
  // doesn't say, which is kept apart from a clear no.
  const cases: [unknown, boolean | undefined][] = [
    [{ encryption: "enabled" }, true],
    [{ encryption: "AES", encrypted: false }, false],
    [{ encryption: "none", encrypted: true }, false],
    [{ encryptionEnabled: true }, true],
    [{ status: "ok" }, undefined],
    ["enabled", undefined],
  ];
  for (const [body, says] of cases) assert.equal(readHealthEncryption(body), says);
});

test("a version range is met by one of its parts", () => {
  // Spaces and a leading `v` are ignored, but `20.11` isn't a full version and meets nothing.
  // `20.9.0` against `>=20.10.0` needs a comparison by number: as text, 9 would come after 10. A
  // range that can't be read is not met.
  const cases: [string, string, boolean][] = [
    [" v20.11.1 ", "^18.0.0 || >=20.0.0", true],
    ["20.11", ">=20.0.0", false],
    ["20.11.1", "^20.12.0", false],
    ["20.9.0", ">=20.10.0", false],
    ["20.11.1", "v20.11.1", true],
    ["20.11.1", "latest", false],
  ];
  for (const [version, range, isMet] of cases) assert.equal(nodeVersionSatisfies(version, range), isMet, range);
});

test("the runtime's address is checked", () => {
  const baseUrl = (url: string) => connectBaseUrl({ PLENVARO_CONNECT_URL: url });
  // A blank setting counts as none and gives the default.
  assert.equal(baseUrl(" "), DEFAULT_CONNECT_URL);
  // The query and the closing slashes go, the path stays, so that request paths can be appended to
  // it.
  assert.equal(baseUrl("https://connect.example/a/b//?x=1"), "https://connect.example/a/b");
  assert.throws(() => baseUrl("ftp://x"), { message: "PLENVARO_CONNECT_URL 只能是 http / https：ftp://x" });
  assert.throws(() => baseUrl("nowhere"), { message: "PLENVARO_CONNECT_URL 不是合法 URL：nowhere" });
});

test("a service is offered only where it can be connected", () => {
  // A service that can be connected at once; the cases below change what stands in the way.
  const base: ConnectCardInput = {
    entry: { upstream: "gmail" },
    secretsAvailable: true,
    runtime: "ready",
    downloadable: true,
  };
  const gate = (change: Partial<ConnectCardInput>) => connectCardGating({ ...base, ...change });
  assert.deepEqual(gate({}), { available: true, requires_runtime: true });
  // An absent runtime doesn't block the card as long as it can be downloaded.
  assert.deepEqual(gate({ runtime: "absent" }), { available: true, requires_runtime: true, needs_download: true });
  assert.equal(gate({ runtime: "absent", downloadable: false }).available, false);
  assert.match(gate({ runtime: "unhardened" }).reason ?? "", /没有加密/);
  assert.deepEqual(gate({ entry: { upstream: "local", planned: "年底" } }).reason, "年底");
  // A local service needs no runtime, but it does need a place for its secrets, and the reason for
  // the lack of one is handed on as given.
  const local = { entry: { upstream: "local" }, secretsAvailable: false, vaultReason: "没有密钥" };
  assert.deepEqual(gate(local), { available: false, requires_runtime: false, reason: "没有密钥" });
});

test("a runtime that goes on running isn't removed, and one that doesn't load isn't made live", async (t) => {
  const dataDir = mkdtempSync(join(tmpdir(), "runtime-"));
  t.after(() => rmSync(dataDir, { recursive: true }));
  const layout = localRuntimeLayout(dataDir);
  const installer = createRevevConnectorInstaller({
    layout,
    // Removal has to work without looking up a release, so a lookup rejects.
    release: () => Promise.reject(new Error("not asked for")),
    stopWaitMs: 0,
  });
  // Nothing is installed yet, and removing that is no failure.
  await installer.remove();
  mkdirSync(dirname(layout.supervisorFile), { recursive: true });
  // A supervisor file with a process id counts as a running runtime. With no time to wait for it
  // to stop, the removal gives up as busy.
  writeFileSync(layout.supervisorFile, JSON.stringify({ ...supervisor, pid: 7 }));
  await assert.rejects(installer.remove(), { code: "busy", message: "连接器还在运行，没能停下来；稍后再试" });
  // A damaged supervisor file counts as absent, so it no longer holds up the removal.
  writeFileSync(layout.supervisorFile, "{");
  await installer.remove();
  assert.equal(existsSync(layout.root), false);
  // The directory holds no packages, so the imports fail and a line that isn't blank must come
  // back.
  assert.match((await defaultVerify()(dataDir)) ?? "", /\S/);
});
