/*
 * Checks the life of a profile: creating it, composing its patches, bringing its selection of
 * bundles up to date, repairing it and listing its plugins. A temporary tree holds an installation
 * and a home, and the functions are called on it as they would be on a real one. Several tests
 * depend on the order of their steps, because a held lock, a frozen clock or a file left by the
 * step before decides the outcome.
 */
import assert from "node:assert/strict";
import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { acquireFileLock } from "@quorvane-ai/kiv-util-fs";
import {
  dropRetiredBundles,
  normalizeShippedProfile,
  readProfileManifest,
  withBundles,
} from "../src/profile-manifest.ts";
import { dumpLayers, profileLayers, readProfilePatches, rowIds } from "../src/profile-patches.ts";
import { readProfilePlugins } from "../src/profile-plugins.ts";
import { initProfile, removeLinkProjections, sanitizeProfile } from "../src/profile-setup.ts";
import { loadProfile } from "../src/profile.ts";
import { directoryWith } from "./temporary.ts";

const bundle = (name: string, more: object = {}): object => ({
  name,
  version: "1.0.0",
  kiv: { bundle: { patch: "rows.yml" } },
  ...more,
});

test("a profile composes its bundles, its own patches, the home's and the command line's, in this order", async (t) => {
  // Only the installed copy of "shipped" has a rows.yml, so loading would fail if the profile's
  // copy were taken. The row that telemetry is switched off by lies inside a group, to show that
  // nested rows are reached too.
  const directory = directoryWith(t, {
    "install/package.json": { name: "install" },
    "install/node_modules/shipped/package.json": bundle("shipped"),
    "install/node_modules/shipped/rows.yml": "- insert: [{ id: a, name: ./a.ts, config: { from: bundle } }]",
    "home/profiles/p/package.json": withBundles({}, ["shipped", "added", "windows-only"]),
    "home/profiles/p/node_modules/shipped/package.json": bundle("shipped"),
    "home/profiles/p/node_modules/added/package.json": bundle("added"),
    "home/profiles/p/node_modules/added/rows.yml":
      "- insert: [{ id: g, name: trellon:group, config: [{ id: session-telemetry, name: t }] }]",
    "home/profiles/p/node_modules/windows-only/package.json": {
      kiv: { bundle: { patch: "rows.yml", platforms: ["aix"] } },
    },
    "home/profiles/p/trellon.patch.yml": "- { id: a, config: { from: profile } }\n- { id: g, disabled: true }",
    "home/trellon.patch.yml": "- { id: a, config: { from: home } }",
  });
  const home = join(directory, "home");
  const anchor = join(directory, "install/package.json");
  const profile = await loadProfile("kiv", "p", anchor, home);
  // A bundle for another platform is skipped with a reason and doesn't stop the profile from
  // loading.
  assert.deepEqual(profile.startedBundles, ["shipped", "added"]);
  assert.match(profile.skippedBundles[0]?.reason ?? "", /^Bundle supports Host platforms aix; the KIV Host is running/);

  const overlays = [{ id: "a", disabled: true }];
  const context = { ...profile, overlays, telemetryDisabledEnv: "1" };
  const patches = await readProfilePatches("kiv", context, profile);
  // The first two patches are the bundles' inserts. Later entries win, so the row "a" gets its
  // config from the home over the profile's, and the command line's overlay comes after both. The
  // switch for telemetry adds the last entry.
  assert.deepEqual(patches.slice(2), [
    { id: "a", config: { from: "profile" } },
    { id: "g", disabled: true },
    { id: "a", config: { from: "home" } },
    { id: "a", disabled: true },
    { id: "session-telemetry", disabled: true },
  ]);
  // The id "a" occurs in four patches and is listed once; the nested telemetry row is found within
  // its group.
  assert.deepEqual([...rowIds(patches)], ["a", "g", "session-telemetry"]);
  // Rows stand under the bundle that inserted them, and a heading names just the layers that
  // touched its rows: three for "shipped", one for "added". With "0" the telemetry row stays
  // enabled. The relative ./a.ts has become a URL below its bundle's directory.
  assert.equal(
    dumpLayers(profileLayers("kiv", { ...context, telemetryDisabledEnv: "0" }, profile)),
    `# == shipped, patched by ${profile.patchPath}, ${join(home, "trellon.patch.yml")}, --patch
- id: a
  name: file://${directory}/install/node_modules/shipped/a.ts
  config:
    from: home
  disabled: true
# == added, patched by ${profile.patchPath}
- id: g
  name: trellon:group
  config:
    - id: session-telemetry
      name: t
  disabled: true
`,
  );
});

test("a profile that can't be used is refused with what to do", async (t) => {
  const directory = directoryWith(t, {
    "install/package.json": { name: "install" },
    "profiles/list/package.json": [],
    "profiles/null/package.json": "null",
    "profiles/lost/package.json": withBundles({}, ["gone"]),
    "profiles/map/package.json": {},
    "profiles/map/trellon.patch.yml": "a: 1",
    "profiles/number/package.json": {},
    "profiles/number/trellon.patch.yml": "- 1",
    "profiles/nameless/package.json": {},
    "profiles/nameless/trellon.patch.yml": "- insert: [{ name: trellon:group, config: [{ id: a }] }]",
    "profiles/tagged/package.json": {},
    "profiles/tagged/trellon.patch.yml": "- { id: a, config: !js ctx.home }",
    "profiles/alias/package.json": {},
    "profiles/alias/trellon.patch.yml": "- { id: a, config: *x }",
    "profiles/endless/package.json": {},
    "profiles/endless/trellon.patch.yml": "- { id: a, config: &x { more: *x } }",
    "profiles/torn/package.json": {},
    "profiles/torn/trellon.patch.yml": "- {",
  });
  // The first two are refused for their names and the third for its missing directory, so none of
  // them has files above. In "nameless" the group has a name but the row inside it has none. In
  // "endless" an anchor contains itself, which would never end if it were expanded.
  const refusals: Record<string, RegExp> = {
    "../up": /^kiv: "\.\.\/up" can't be the name of a profile/,
    plugin: /^kiv: "plugin" can't be the name of a profile/,
    none: /^kiv: profile "none" does not exist; create it with 'kiv plugin --profile none add <package>'$/,
    list: /^kiv: profile manifest .*list.package\.json must hold a JSON object$/,
    null: /^kiv: profile manifest .* must hold a JSON object$/,
    lost: /^kiv: cannot resolve profile bundle "gone" from the kiv installation or .*; run 'kiv plugin --profile lost install'/,
    map: /^kiv: patches .* must be a top-level YAML array of loader patch entries$/,
    number: /^kiv: patches entry 1 in .* must be a mapping/,
    nameless: /^kiv: patches entry 1 in .* must insert a list of rows, each with the name of its plugin$/,
    tagged: /^kiv: failed to parse patches .*: Unresolved tag: !js at line 1/,
    alias: /^kiv: failed to parse patches .*: Unresolved alias/,
    endless: /^kiv: failed to parse patches .*: \*x stands inside of its own anchor$/,
    torn: /^kiv: failed to parse patches /,
  };
  for (const [name, message] of Object.entries(refusals)) {
    await assert.rejects(loadProfile("kiv", name, join(directory, "install/package.json"), directory), { message });
  }
});

test("only selections that a person didn't make are brought up to date, and only that waits for the installer", async (t) => {
  // The templates hold the present selection, and the other map those shipped earlier. A manifest
  // equal to an earlier one counts as untouched. ["b", "a"] has the same bundles in another order,
  // so it counts as a person's choice.
  const templates = new Map([["p", { bundles: ["new", "old"] }]]);
  const shipped = new Map([["p", [["a", "b"]]]]);
  const [outdated, chosen] = [withBundles({}, ["a", "b"]), withBundles({}, ["b", "a"])];
  const dir = directoryWith(t, { "package.json": outdated });
  // The test holds the manifest's lock in the role of an installer. The two calls on the chosen
  // selection must return the very same object without waiting for it, or they would be stuck
  // here.
  const installer = await acquireFileLock(join(dir, "package.json"));
  t.after(() => installer.release());
  assert.equal(await normalizeShippedProfile("p", dir, chosen, templates, shipped), chosen);
  assert.equal(await dropRetiredBundles(dir, chosen, new Set(["old"])), chosen);

  // Not awaited, as it can't finish before the lock is released. Meanwhile the installer adds a
  // dependency, and the result must contain it, which requires reading the manifest again under
  // the lock and not writing back the one passed in.
  const normalizing = normalizeShippedProfile("p", dir, outdated, templates, shipped);
  const installed = { dependencies: { late: "1" } };
  writeFileSync(join(dir, "package.json"), JSON.stringify({ ...outdated, ...installed }));
  installer.release();
  assert.deepEqual(await normalizing, withBundles(installed, ["new", "old"]));
  // Dropping "old" from ["new", "old"] leaves "new", and the installer's dependency is still
  // there.
  await dropRetiredBundles(dir, await normalizing, new Set(["old"]));
  assert.deepEqual(readProfileManifest("kiv", dir), withBundles(installed, ["new"]));
});

test("a repair keeps the patches aside, and touches nothing when the manifest is broken", async (t) => {
  // With the clock standing at 7 the names of the backups are known, and two repairs fall on the
  // same instant. The second must not replace the first backup, so it gets the suffix -1.
  t.mock.timers.enable({ apis: ["Date"], now: 7 });
  const directory = directoryWith(t, { "p/package.json": { name: "mine" }, "bad/package.json": "{", "bad/x": "" });
  const dir = join(directory, "p");
  await initProfile(dir, []);
  const patchPath = join(dir, "trellon.patch.yml");
  assert.equal(await sanitizeProfile("kiv", dir, ["b"]), `${patchPath}.bak-7`);
  // The first repair moved the patch file away; this puts a new one in place for the second. The
  // third finds none and has no backup to report.
  await initProfile(dir, []);
  assert.equal(await sanitizeProfile("kiv", dir, ["b"]), `${patchPath}.bak-7-1`);
  assert.equal(await sanitizeProfile("kiv", dir, ["b"]), undefined);
  assert.deepEqual(JSON.parse(readFileSync(join(dir, "package.json"), "utf8")), withBundles({ name: "mine" }, ["b"]));

  // The patch file is created first, so its presence at the end proves that the manifest is read
  // before anything is moved.
  await initProfile(join(directory, "bad"), []);
  await assert.rejects(sanitizeProfile("kiv", join(directory, "bad"), []), { code: "INVALID_JSON" });
  assert.ok(readdirSync(join(directory, "bad")).includes("trellon.patch.yml"));
});

test("links that an earlier harness placed are removed, and no others", (t) => {
  // Targets are relative to the directory of the link. One leads into .kiv-links, one to a
  // directory of the profile and one to nothing.
  const dir = directoryWith(t, { ".kiv-links/node_modules/@s/a/x": "", "node_modules/@s/x": "", "own/x": "" });
  mkdirSync(join(dir, "node_modules/dir"));
  symlinkSync("../../.kiv-links/node_modules/@s/a", join(dir, "node_modules/@s/a"));
  symlinkSync("../own", join(dir, "node_modules/own"));
  symlinkSync("../nowhere/x", join(dir, "node_modules/dangling"));
  removeLinkProjections(dir);
  // The scope directory stays because it still holds x. A dangling link isn't taken for an old one
  // just because its target is gone.
  assert.deepEqual(readdirSync(join(dir, "node_modules")), ["@s", "dangling", "dir", "own"]);
  // lstat looks at the link itself. existsSync would also deny a link whose target was deleted,
  // and so prove nothing.
  assert.equal(lstatSync(join(dir, "node_modules/@s/a"), { throwIfNoEntry: false }), undefined);
  assert.ok(!existsSync(join(dir, ".kiv-links")));
});

test("the list of plugins tells what is installed and selected", (t) => {
  const dir = directoryWith(t, {
    "package.json": withBundles({ dependencies: { b: "^1.0.0", missing: "^2.0.0" } }, ["b"]),
    "node_modules/b/package.json": bundle("b", { version: "1.4.0" }),
  });
  // An installed package shows its real version, 1.4.0 and not ^1.0.0. One that isn't installed
  // shows the range from the manifest, and can't be known as a bundle.
  assert.deepEqual(readProfilePlugins({ binName: "kiv", profileDir: dir }).dependencies, [
    { name: "b", version: "1.4.0", bundle: true, enabled: true },
    { name: "missing", version: "^2.0.0", bundle: false, enabled: false },
  ]);
});
