/*
 * Checks the three conditions on running a plugin or a bundle: the harness versions it declares,
 * the exemptions from them, and the platforms it lists. Verdicts are computed from manifests given
 * as plain objects and an explicit harness version, so they don't depend on the version under
 * test. The exemption test goes through the file in a temporary profile directory and feeds what
 * it reads back into the evaluation.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { assertBundlePlatform } from "../src/bundle-platform.ts";
import { evaluatePluginCompatibility, pluginCompatibilityWarning } from "../src/plugin-compatibility.ts";
import { readProfileVersionExemptions, setProfileVersionExemption } from "../src/version-exemptions.ts";
import { directoryWith } from "./temporary.ts";

const KIV = "@quorvane-ai/kiv";

test("a plugin fits by its engines, else by what it expects of harness packages", () => {
  // An engines.kiv decides alone, whether it fits or not: the second row passes despite a peer
  // range of ^2.0.0. Without it, peer ranges count, but just for harness packages. The name ending
  // in "kivx" shares the prefix and is still a stranger, and "workspace:*" sets no requirement.
  const verdicts: [object, Record<string, string> | undefined][] = [
    [{ engines: { kiv: ">=2" }, peerDependencies: { [KIV]: "^1.0.0" } }, { "engines.kiv": ">=2" }],
    [{ engines: { kiv: "^1.0.0" }, peerDependencies: { [KIV]: "^2.0.0" } }, undefined],
    [{ engines: { node: ">=99" }, peerDependencies: { [`${KIV}-llm`]: "^2.0.0" } }, { [`${KIV}-llm`]: "^2.0.0" }],
    [{ peerDependencies: { [KIV]: "workspace:*", [`${KIV}x`]: "^9.0.0", other: "^9.0.0" } }, undefined],
    [{}, undefined],
  ];
  for (const [fields, requirements] of verdicts) {
    // The harness version is a pre-release on purpose. 1.2.0-beta.1 has to satisfy ^1.0.0, which
    // semver denies by default.
    const issue = evaluatePluginCompatibility({ name: "p", version: "1.0.0", ...fields }, {}, "1.2.0-beta.1");
    assert.deepEqual(issue?.requirements, requirements, JSON.stringify(fields));
  }
  // The shape is checked even where the value would not matter: "other" is no harness package, yet
  // its range must be a string.
  const faults: [unknown, string][] = [
    [[], "Plugin manifest must be an object"],
    [{ engines: 1 }, "Plugin manifest engines must be an object"],
    [{ engines: { kiv: 1 } }, "Plugin manifest engines.kiv must be a string"],
    [{ peerDependencies: { other: 1 } }, 'Plugin manifest peerDependencies["other"] must be a string'],
  ];
  for (const [manifest, message] of faults) assert.throws(() => evaluatePluginCompatibility(manifest), { message });
  assert.throws(() => evaluatePluginCompatibility({}, {}, "1.x"), /must be an exact version, not "1.x"/);
});

test("an exemption holds for exactly one version of a plugin on one of the harness", async (t) => {
  const dir = directoryWith(t, {});
  const manifest = { name: "@s/p", version: "1.0.0", engines: { kiv: "^9.0.0" } };
  await assert.rejects(setProfileVersionExemption(dir, "@s/p@1.0.0", "1.2.0", true, false), /needs the acceptance/);
  await setProfileVersionExemption(dir, "@s/p@1.0.0", "1.2.0", true, true);
  const exemptions = readProfileVersionExemptions(dir);
  // An exempted plugin still yields an issue, marked as exempted, so callers can't take undefined
  // for it.
  assert.equal(evaluatePluginCompatibility(manifest, exemptions, "1.2.0")?.exempted, true);
  // One patch release further, 1.2.1 in place of 1.2.0, the same exemption no longer holds.
  const issue = evaluatePluginCompatibility(manifest, exemptions, "1.2.1");
  assert.ok(issue);
  assert.match(
    pluginCompatibilityWarning(issue),
    /^Plugin @s\/p@1\.0\.0 is incompatible with kiv 1\.2\.1: .*: not active\.$/,
  );
  // Revoking needs no acceptance of the risk, and the last revocation leaves an empty record.
  await setProfileVersionExemption(dir, "@s/p@1.0.0", "1.2.0", false, false);
  assert.deepEqual(readProfileVersionExemptions(dir), {});
  // In turn: no name, a range for a version, no version, and characters that a package name can't
  // have.
  for (const name of ["@1.0.0", "p@^1.0.0", "p", "P Q@1.0.0"]) {
    await assert.rejects(
      setProfileVersionExemption(dir, name, "1.2.0", true, true),
      /exact package name@version/,
      name,
    );
  }
});

test("a bundle runs on the platforms that it lists", () => {
  const wsl = { release: "6.6.0-microsoft-standard-WSL2" };
  assertBundlePlatform(undefined, "linux");
  assertBundlePlatform(["darwin", "linux"], "linux");
  // The platform is linux in both cases; the kernel release tells whether it also counts as wsl.
  assertBundlePlatform(["wsl"], "linux", wsl);
  assert.throws(() => assertBundlePlatform(["wsl"], "linux", { release: "6.6.0" }), {
    name: "UnsupportedBundlePlatformError",
    message: "Bundle supports Host platforms wsl; the KIV Host is running linux",
  });
  // An empty list, an unknown platform and a bare string are faults of the manifest, even when the
  // string names the running platform.
  for (const platforms of [[], ["beos"], "linux"]) {
    assert.throws(() => assertBundlePlatform(platforms, "linux"), /kiv\.bundle\.platforms must be a non-empty list/);
  }
});
