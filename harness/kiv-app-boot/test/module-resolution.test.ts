/*
 * Checks which copy of a package a module gets when the installation, a profile, its plugins and
 * its bundles may each bring one. One test runs real imports and requires in a child process, on
 * the main thread and in a worker. The others ask the router and the package list directly, over
 * directory trees made of little more than manifests. They also cover a refresh after packages
 * were added or dropped, and how a package name is taken from a request.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { barePackageName } from "../src/package-name.ts";
import { PluginPackages } from "../src/plugin-packages.ts";
import { ResolutionRouter } from "../src/resolution-router.ts";
import { createRuntimeResolution } from "../src/runtime-resolution.ts";
import { directoryWith } from "./temporary.ts";

/**
 * The text that a copy exports names both its place and the condition by which it was loaded, so
 * one answer shows which copy was chosen and whether import or require chose it.
 */
const library = (where: string): Record<string, string> => ({
  "package.json": JSON.stringify({ exports: { import: "./index.mjs", require: "./index.cjs" }, version: where }),
  "index.mjs": `export default "${where} import"`,
  "index.cjs": `module.exports = "${where} require"`,
});

function filesBelow(directory: string, files: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(Object.entries(files).map(([name, content]) => [`${directory}/${name}`, content]));
}

// The profile has its own copy of lib, which plain Node resolution would find first. The profile's
// manifest doesn't list it as a dependency, so it counts as a stray and the installed copy has to
// win, also for the alias "#lib". The package named plain has neither exports nor an entry file,
// which leads to a different error for a missing subpath than lib gives.
test("a module of a profile gets the installation's copy, however it asks and on whichever thread", (t) => {
  const directory = directoryWith(t, {
    "install/package.json": { name: "install", dependencies: { lib: "1", plain: "1" } },
    "install/node_modules/plain/package.json": {},
    ...filesBelow("install/node_modules/lib", library("installed")),
    ...filesBelow("home/profiles/p/node_modules/lib", library("stray")),
    "home/profiles/p/package.json": { imports: { "#lib": "lib" } },
    "home/profiles/p/plugin.cjs": `
      const { workerData } = require("node:worker_threads");
      const failed = (error) => error.message.split("\\n").join(" ") + (error.requireStack ?? "");
      (async () => {
        const missing = [];
        try { require("lib/none"); } catch (error) { missing.push(error.code); }
        try { require("plain/none"); } catch (error) { missing.push(failed(error)); }
        await import('lib/none').catch((error) => missing.push(failed(error)));
        const answers = [require("lib"), require.resolve("lib"), (await import('lib')).default, require("#lib"), missing];
        console.log(JSON.stringify(answers));
      })();`,
    "main.mjs": `
      import { Worker } from "node:worker_threads";
      import { createRuntimeResolution, PROFILE_WORKER_ARGUMENTS, publishResolution } from ${JSON.stringify(join(import.meta.dirname, "../src/index.ts"))};
      const at = (path) => new URL(path, import.meta.url).pathname;
      const profile = { dir: at("home/profiles/p"), layers: [] };
      publishResolution(await createRuntimeResolution({ installAnchor: at("install/package.json"), home: at("home"), profile }));
      await import("./home/profiles/p/plugin.cjs");
      new Worker(at("home/profiles/p/plugin.cjs"), { execArgv: [...PROFILE_WORKER_ARGUMENTS] });`,
  });
  // A process of its own lets the published resolution act on a real main thread and a real worker
  // without touching the loader of this test run.
  const { stdout, stderr } = spawnSync(process.execPath, [join(directory, "main.mjs")], { encoding: "utf8" });
  // A crash on either thread would show up here, before the answers are compared.
  assert.equal(stderr, "");
  const plugin = join(directory, "home/profiles/p/plugin.cjs");
  // Failures must read as Node's own do, with the installed package's path and the plugin as the
  // one who asked. The plugin's path stands twice in the second message because the helper appends
  // requireStack to a text that already lists it.
  const expected = [
    "installed require",
    join(directory, "install/node_modules/lib/index.cjs"),
    "installed import",
    "installed require",
    [
      "ERR_PACKAGE_PATH_NOT_EXPORTED",
      `Cannot find module 'plain/none' Require stack: - ${plugin}${plugin}`,
      `Package subpath './none' is not defined by "exports" in ${directory}/install/node_modules/lib/package.json imported from ${plugin}`,
    ],
  ];
  // One line comes from the import in main.mjs and one from the worker. Both must be equal, so it
  // doesn't matter which is printed first.
  const answers = stdout.trim().split("\n");
  assert.deepEqual(
    answers.map((line) => JSON.parse(line) as unknown),
    [expected, expected],
  );
});

// The tree sets up the conflicts: the harness package lies in the installation and in the profile,
// "own" in both as well, and "tool" in the installation and below the plugin. The profile also
// lists a "tool" that it doesn't have installed.
test("each module sees the packages that are meant for it", async (t) => {
  const harness = "@quorvane-ai/kiv-thing";
  const directory = directoryWith(t, {
    "install/package.json": { name: "install", dependencies: { [harness]: "1", tool: "2", own: "2" } },
    [`install/node_modules/${harness}/package.json`]: { name: harness },
    "install/node_modules/tool/package.json": { name: "tool" },
    "home/profiles/p/package.json": { dependencies: { plugin: "1", [harness]: "1", tool: "not installed", own: "1" } },
    "home/profiles/p/node_modules/own/package.json": {},
    "install/node_modules/own/package.json": {},
    [`home/profiles/p/node_modules/${harness}/package.json`]: { name: harness },
    "home/profiles/p/node_modules/plugin/package.json": { name: "plugin", dependencies: { tool: "1", [harness]: "1" } },
    "home/profiles/p/node_modules/plugin/node_modules/tool/package.json": { name: "tool" },
    "home/profiles/p/node_modules/bundle/package.json": { name: "bundle", dependencies: { brought: "1", tool: "1" } },
    "home/profiles/p/node_modules/bundle/node_modules/brought/package.json": { name: "brought" },
    "home/profiles/other/x.js": "",
    "work/linked/package.json": { name: "linked" },
  });
  const at = (path: string): string => join(directory, path);
  // The first link leads out of the home and must be reported as a linked root. The second leads
  // to another profile inside the home and must not be.
  symlinkSync(at("work/linked"), at("home/profiles/p/node_modules/linked"));
  symlinkSync(at("home/profiles/other"), at("home/profiles/p/node_modules/neighbour"));
  // As a layer of the profile, the bundle lends its own dependencies to the profile's modules,
  // which is why "brought" is found from own.js.
  const bundle = { packageName: "bundle", packageDir: at("home/profiles/p/node_modules/bundle"), patches: [] };
  const profile = { dir: at("home/profiles/p"), layers: [bundle] };
  const resolution = await createRuntimeResolution({
    installAnchor: at("install/package.json"),
    home: at("home"),
    profile,
  });
  assert.deepEqual(resolution.linkedRoots, [{ name: "linked", realPath: at("work/linked") }]);

  const router = new ResolutionRouter(resolution);
  // Rows hold the asking module, the request and the expected directory. A harness package comes
  // from the installation even if the profile has a copy. Otherwise a plugin's nested copy or a
  // dependency that the profile lists and has goes first, and the installation fills the gaps. The
  // other profile doesn't see "brought", and a file outside the home and the linked roots gets no
  // route at all.
  const seen: [string, string, string | undefined][] = [
    ["home/profiles/p/", harness, `install/node_modules/${harness}`],
    ["home/profiles/p/", "plugin", "home/profiles/p/node_modules/plugin"],
    ["home/profiles/p/node_modules/plugin/index.js", harness, `install/node_modules/${harness}`],
    [
      "home/profiles/p/node_modules/plugin/index.js",
      "tool/sub",
      "home/profiles/p/node_modules/plugin/node_modules/tool",
    ],
    ["home/profiles/p/own.js", "tool", "install/node_modules/tool"],
    ["home/profiles/p/own.js", "brought", "home/profiles/p/node_modules/bundle/node_modules/brought"],
    ["home/profiles/p/own.js", "own", "home/profiles/p/node_modules/own"],
    ["home/profiles/other/x.js", "own", "install/node_modules/own"],
    ["home/profiles/other/x.js", "brought", undefined],
    ["home/profiles/other/x.js", "tool", "install/node_modules/tool"],
    ["work/linked/index.js", "tool", "install/node_modules/tool"],
    ["work/elsewhere.js", "tool", undefined],
  ];
  for (const [parent, specifier, dir] of seen) {
    const url = `file://${at(parent)}`;
    // The && keeps undefined as it is, for requests that must not be routed.
    assert.equal(router.packageDir(specifier, url), dir && at(dir), `${specifier} for ${parent}`);
    // A require is asked from a file, so the directory "home/profiles/p/" becomes
    // "home/profiles/p/x.cjs". Require and import must then agree on the route, or on having none.
    const required = router.routePath(specifier, at(parent.replace(/\/$/, "/x.cjs")), {
      conditions: [],
      cacheable: true,
    });
    assert.deepEqual(required?.route, router.routeUrl(specifier, url)?.route, `require ${specifier} for ${parent}`);
  }
});

// No profile is given here, so the asking module in home/profiles/p depends on the installation
// alone.
test("what is installed while the harness runs is there after a refresh, unless something moved", async (t) => {
  const directory = directoryWith(t, {
    "install/package.json": { name: "install", dependencies: { tool: "1" } },
    "install/node_modules/tool/package.json": { name: "tool" },
    "home/profiles/p/package.json": {},
  });
  const source = { installAnchor: join(directory, "install/package.json"), home: join(directory, "home") };
  const packages = new PluginPackages(await createRuntimeResolution(source));
  const parent = `file://${directory}/home/profiles/p/`;
  // Asking before the installation matters: the miss must not be remembered beyond the refresh.
  assert.equal(packages.packageOf("late", parent), undefined);
  const manifest = join(directory, "install/package.json");
  mkdirSync(join(directory, "install/node_modules/late"));
  writeFileSync(join(directory, "install/node_modules/late/package.json"), '{ "version": "3.0.0" }');
  // The directory alone isn't enough for this setup; the installation's manifest names the new
  // package as well.
  writeFileSync(manifest, JSON.stringify({ name: "install", dependencies: { tool: "1", late: "3" } }));
  await packages.refresh();
  assert.equal(packages.packageOf("late", parent)?.version, "3.0.0");

  // The files of "tool" stay on disk, but the manifest no longer lists it. A package that was
  // already resolvable would change under running code, so the refresh must reject and name it.
  // "late" is still listed and isn't blamed.
  writeFileSync(manifest, JSON.stringify({ name: "install", dependencies: { late: "3" } }));
  await assert.rejects(packages.refresh(), { code: "RESOLUTION_RESTART_REQUIRED", packages: ["tool"] });
});

test("a request names a package, or it doesn't", () => {
  // A scope without a name, an import alias, anything with a colon and a relative path are no
  // packages. The loop adds Node's builtin fs and the empty request.
  const names = {
    "a/b/c": "a",
    "@s/p/x": "@s/p",
    "@s": undefined,
    "#a": undefined,
    "a:b": undefined,
    "./a": undefined,
  };
  for (const [request, name] of Object.entries({ ...names, fs: undefined, "": undefined })) {
    assert.equal(barePackageName(request), name, request);
  }
});
