/*
 * Starts real contexts on plugin files written to a temporary directory and checks what is
 * reported about plugins that run, wait, fail or are switched off. Three of the tests go through
 * `mounted`, which inserts their rows into an empty root include and returns once the loader has
 * been awaited; only then are the states worth auditing or capturing. The other two mount a
 * configuration of their own or format an error without any context.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import { Context } from "@quorvane-ai/trellon";
import type { EntryPatch } from "@quorvane-ai/trellon-plugin-include";
import { Loader } from "@quorvane-ai/trellon-plugin-loader";
import { formatActivationError } from "../src/activation-errors.ts";
import { mountRootInclude } from "../src/root-include.ts";
import { auditStartupEntries } from "../src/startup-audit.ts";
import { captureStartupComposition } from "../src/startup-composition.ts";
import { StartupError } from "../src/startup-error.ts";
import { directoryWith } from "./temporary.ts";

const SILENT = { debug: () => undefined, info: () => undefined, warn: () => undefined, error: () => undefined };

async function mounted(t: TestContext, rows: NonNullable<EntryPatch["insert"]>): Promise<Context> {
  const directory = directoryWith(t, {
    "root.yml": "[]",
    "fine.mjs": "export function apply() {}",
    "broken.mjs": "export function apply() { throw new Error('no luck') }",
    "provides.mjs": "export function apply(ctx) { ctx.provide('vault', {}) }",
    "package.json": { imports: { "#old": { import: "./old/index.mjs" }, "#fine": { import: "./fine.mjs" } } },
    "old/package.json": { name: "old", version: "1.0.0", engines: { kiv: "<0.0.1" } },
    "old/index.mjs": "export function apply() {}",
    "waits.mjs": "export const inject = ['vault']; export function apply() {}",
  });
  const root = new Context();
  // Registered before anything is mounted, so the context is disposed even when mounting throws.
  t.after(() => root.fiber.dispose());
  root.logger = SILENT;
  await root.plugin(Loader);
  await mountRootInclude(root, join(directory, "root.yml"), [{ insert: rows }]);
  await root.loader.await();
  return root;
}

test("a start is good as long as the plugins run that it needs", async (t) => {
  const root = await mounted(t, [
    { id: "headless", name: "./fine.mjs" },
    { id: "other", name: "./waits.mjs" },
  ]);
  const warnings: string[] = [];
  // Resolves although "other" is pending, because "headless" runs; no row provides `vault`, so the
  // wait ends up as a warning.
  await auditStartupEntries(root, "kiv", (text) => warnings.push(text));
  assert.deepEqual(warnings, [
    "kiv: warning: 1 plugin did not start:\n  other (./waits.mjs): pending (waiting for service: vault)\n",
  ]);
});

test("a plugin that was made for another harness is switched off before it loads", async (t) => {
  // Has to be in place before mounting, since the notices are written while the rows are loaded.
  const write = t.mock.method(process.stderr, "write", () => true);
  const root = await mounted(t, [
    { id: "g", name: "trellon:group", config: [{ id: "by-path", name: "./old/index.mjs" }] },
    { id: "by-name", name: "#old" },
    { id: "fine", name: "#fine" },
  ]);
  // Cuts each notice from " with kiv " on, across line breaks because of the `s` flag, so the
  // expected text doesn't depend on what follows.
  const notices = write.mock.calls.map(({ arguments: [text] }) => String(text).replace(/ with kiv .*/s, ""));
  assert.deepEqual(notices, [
    'kiv: disabling profile plugin row "by-path": Plugin old@1.0.0 is incompatible',
    'kiv: disabling profile plugin row "by-name": Plugin old@1.0.0 is incompatible',
  ]);
  const states = captureStartupComposition(root).plugins.map(({ state }) => state);
  assert.deepEqual(states, ["disabled", "disabled", "active", "active", "active"]);
});

test("packages can be looked for from the host instead of from the configuration", async (t) => {
  const directory = directoryWith(t, {
    "host/node_modules/plug/package.json": { type: "module", exports: "./index.js" },
    "host/node_modules/plug/index.js": "export function apply(ctx) { ctx.provide('plug', true) }",
    "config/root.yml": "- name: plug\n- name: ./beside.mjs",
    "config/beside.mjs": "export function apply(ctx) { ctx.provide('beside', true) }",
  });
  const root = new Context();
  t.after(() => root.fiber.dispose());
  await root.plugin(Loader);
  // The bare name `plug` is found in `host/node_modules`, while `./beside.mjs` still resolves next
  // to `root.yml`. `host/main.js` is never written: only its location counts.
  await mountRootInclude(root, join(directory, "config/root.yml"), [], `file://${directory}/host/main.js`);
  await root.loader.await();
  assert.deepEqual([root.get("plug"), root.get("beside")], [true, true]);
});

test("a failed start tells who didn't start, and where the missing services are", async (t) => {
  // Two rows wait for `vault`. "hidden" does provide it, but isolates it, so neither of them can
  // see it.
  const root = await mounted(t, [
    { id: "a-rather-long-name", name: "./waits.mjs" },
    { id: "headless", name: "./waits.mjs" },
    { id: "bad", name: "./broken.mjs" },
    { id: "hidden", name: "./provides.mjs", isolate: { vault: true } },
  ]);
  await assert.rejects(auditStartupEntries(root, "kiv"), (error) => {
    assert.ok(error instanceof StartupError);
    // Stack frames hold paths that differ from run to run.
    const lines = error.message.split("\n").filter((line) => !line.startsWith("        at "));
    // Only "headless" counts as required, yet "bad" is listed too. "headless" also comes before
    // the row inserted ahead of it.
    assert.deepEqual(lines, [
      "kiv: startup failed: 1 required plugin did not activate",
      "",
      "Failed plugins (1):",
      "  bad",
      "    Package: ./broken.mjs",
      "    Error: no luck",
      "",
      "Plugins waiting for services (2):",
      "  Plugin               Missing services",
      "  headless (required)  vault",
      "  a-rather-long-name   vault",
    ]);
    // Node prints an error's own enumerable properties along with it, so anything more attached
    // here would show up beside the message.
    assert.deepEqual(Object.keys(error), ["name"]);
    return true;
  });
  const { plugins, services } = captureStartupComposition(root);
  assert.deepEqual(
    plugins.map((plugin) => plugin.state),
    ["pending", "pending", "failed", "active", "active"],
  );
  assert.deepEqual(services[1], {
    consumer: "include:headless",
    service: "vault",
    providers: [{ entry: "include:hidden", state: "active", visibility: "other-scope" }],
  });
});

test("an error that goes round in circles is told once", () => {
  const cause = new Error("inner");
  const error = new AggregateError([cause, "text"], "outer", { cause });
  // Closes the circle: "inner" is reached both as cause and as list member, and leads back to
  // "outer". Each still gets one line.
  cause.cause = error;
  assert.equal(formatActivationError(error, false), "AggregateError: outer\nError: inner\ntext");
});
