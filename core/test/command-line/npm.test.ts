/*
 * Runs the npm installer against throwaway directories and a local HTTP server, so no real
 * registry is needed. The helper archive packs a one-script package in memory, and the tests hand
 * those bytes to installNpmTgz directly or leave them where findNpm will come upon them. In the
 * last test the sources are set up from the last resort to the first choice, so its steps share
 * state on disk and must keep their order.
 */
import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { test, type TestContext } from "node:test";
import { findNpm, installNpmTgz, safeEntryPath } from "@plenvaro/core/command-line";
import { create } from "tar";

function scratch(t: TestContext): string {
  const directory = mkdtempSync(join(tmpdir(), "npm-test-"));
  t.after(() => rmSync(directory, { recursive: true }));
  return directory;
}

/**
 * Packs the whole package folder, so a second call on the same directory would also take in
 * whatever was added there since.
 */
async function archive(directory: string, text = "npm"): Promise<Uint8Array> {
  const file = join(directory, "package", "bin", "npm-cli.js");
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
  const chunks: Uint8Array[] = [];
  for await (const chunk of create({ cwd: directory, gzip: true }, ["package"])) chunks.push(chunk);
  return Buffer.concat(chunks);
}

test("entries of an archive stay below its directory", () => {
  // An undefined path means the entry is refused. Backslashes count as separators, and ".." is
  // refused even where the result would stay inside, as in "a/../b".
  const cases: [string, string | undefined][] = [
    ["./a/./b//c", "a/b/c"],
    [String.raw`a\b`, "a/b"],
    ["a/../b", undefined],
    ["/etc/x", undefined],
    ["C:x", undefined],
    ["", undefined],
  ];
  for (const [name, path] of cases) assert.equal(safeEntryPath(name), path, name);
});

test("a new npm replaces the old one only when it is whole", async (t) => {
  const directory = scratch(t);
  const home = join(directory, "tools", "npm");
  const script = join(home, "package", "bin", "npm-cli.js");
  await installNpmTgz(await archive(join(directory, "one"), "one"), home);

  const withLink = join(directory, "link");
  // Packed before the link is added, so these bytes hold a whole package, while the archive made
  // below from the same folder also holds the link.
  const bytes = await archive(withLink);
  symlinkSync("/etc", join(withLink, "package", "out"));
  const linked: Uint8Array[] = [];
  for await (const chunk of create({ cwd: withLink, gzip: true }, ["package"])) linked.push(chunk);
  mkdirSync(join(directory, "empty", "package"), { recursive: true });
  const empty: Uint8Array[] = [];
  for await (const chunk of create({ cwd: join(directory, "empty"), gzip: true }, ["package"])) empty.push(chunk);

  await assert.rejects(installNpmTgz(Buffer.concat(linked), home), { code: "bad_archive" });
  await assert.rejects(installNpmTgz(Buffer.concat(empty), home), {
    code: "bad_archive",
    message: "下载的 npm 包里没有 npm-cli.js",
  });
  // A gzip stream cut after 100 bytes fails while it is unpacked, which is told apart from a
  // package with wrong contents.
  await assert.rejects(installNpmTgz(bytes.subarray(0, 100), home), { code: "disk" });
  // Three failed installs have gone by, and the first script must still be in place.
  assert.equal(readFileSync(script, "utf8"), "one");
  await installNpmTgz(bytes, home);
  assert.equal(readFileSync(script, "utf8"), "npm");
  // Nothing temporary may remain beside the installed directory, neither from the failures nor
  // from the replacement.
  assert.deepEqual(readdirSync(dirname(home)), ["npm"]);
});

test("npm comes from beside the runtime, from its package, or from the registry, and is checked", async (t) => {
  const directory = scratch(t);
  const execPath = join(directory, "runtime", "bin", "node");
  mkdirSync(dirname(execPath), { recursive: true });
  const bytes = await archive(join(directory, "source"), "packaged");
  const integrity = `sha512-${createHash("sha512").update(bytes).digest("base64")}`;
  const record = (file: string, given = integrity) => JSON.stringify({ version: "1.0.0", integrity: given, file });
  // Platform and environment are fixed, so the layout searched and the proxy settings don't depend
  // on the machine that runs the test.
  const find = (env = {}) => findNpm({ directory: join(directory, "tools"), execPath, platform: "linux", env });

  // A record that points elsewhere is passed by, and the parent's is taken.
  writeFileSync(join(dirname(execPath), "npm.json"), record("../npm.tgz"));
  // The file is the right one but its recorded hash is not, so the find fails instead of going on
  // to the next source.
  writeFileSync(join(directory, "runtime", "npm.json"), record("npm.tgz", "sha512-AAAA"));
  writeFileSync(join(directory, "runtime", "npm.tgz"), bytes);
  await assert.rejects(find(), { code: "bad_archive" });
  writeFileSync(join(directory, "runtime", "npm.json"), record("npm.tgz"));
  assert.equal(readFileSync(await find(), "utf8"), "packaged");

  // The record stays while its package goes, which sends the search on to the registry.
  rmSync(join(directory, "runtime", "npm.tgz"));
  const asked: (string | undefined)[] = [];
  const registry = createServer((request, response) => {
    asked.push(request.url);
    response.end(bytes);
  }).listen(0, "127.0.0.1");
  t.after(() => registry.close());
  await new Promise((resolve) => registry.once("listening", resolve));
  const npm_config_registry = `http://127.0.0.1:${(registry.address() as AddressInfo).port}/npm-mirror`;
  // What came is not the npm that was asked for.
  await assert.rejects(find({ npm_config_registry }), { code: "bad_archive" });
  // The path of the configured registry, here "/npm-mirror", has to survive in front of the
  // package path.
  assert.match(asked[0] ?? "", /^\/npm-mirror\/npm\/-\/npm-[\d.]+\.tgz$/);
  await assert.rejects(find({ npm_config_registry: "http://127.0.0.1:1" }), { code: "network" });
  // The origin drops "/npm-mirror" and leaves the bare address of the local server, which now acts
  // as the proxy. A proxy for plain HTTP is asked for the full URL, and that is how the last
  // request shows which way it went.
  const proxied = { npm_config_registry: "http://registry.example", HTTP_PROXY: new URL(npm_config_registry).origin };
  await assert.rejects(find(proxied), { code: "bad_archive" });
  assert.match(asked.at(-1) ?? "", /^http:\/\/registry\.example\/npm\//);

  // An npm beside the runtime wins even though npm.json still lies there. Its content isn't looked
  // at, so an empty file will do.
  const own = join(directory, "runtime", "lib", "node_modules", "npm", "bin", "npm-cli.js");
  mkdirSync(dirname(own), { recursive: true });
  writeFileSync(own, "");
  assert.equal(await find(), own);
});
