import assert from "node:assert/strict";
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { pathToFileURL } from "node:url";
import { Schema } from "@quorvane-ai/plaxen";
import { Context, type Fiber, FiberState, type Plugin } from "@quorvane-ai/trellon";
import { type Entry, type EntryRow, Loader } from "@quorvane-ai/trellon-plugin-loader";

declare module "@quorvane-ai/trellon" {
  interface Context {
    colour: string;
  }
}

async function loaderWith(plugins: Record<string, Plugin>): Promise<Loader> {
  const root = new Context();
  await root.plugin(Loader);
  for (const [name, plugin] of Object.entries(plugins)) root.loader.builtins.set(name, plugin);
  return root.loader;
}

/** For plugins that are meant to fail: their failures are logged. */
function silence(loader: Loader): void {
  const ignore = (): void => {};
  loader.ctx.root.logger = { debug: ignore, info: ignore, warn: ignore, error: ignore };
}

async function follow(loader: Loader, rows: EntryRow[]): Promise<(Fiber | undefined)[]> {
  await loader.tree.root.update(rows);
  await loader.await();
  return loader.entries().map((entry) => entry.fiber);
}

function find(loader: Loader, id: string): Entry {
  const entry = loader.resolve(id);
  assert.ok(entry, id);
  return entry;
}

test("live plugins follow the list, and only those whose row changed", async () => {
  const log: string[] = [];
  const probe = (ctx: Context, config: string): (() => void) => {
    log.push(`+${config}`);
    return () => void log.push(`-${config}`);
  };
  const loader = await loaderWith({ probe });
  const name = "trellon:probe";
  const [a, b] = await follow(loader, [
    { id: "a", name, config: "a" },
    { id: "b", name, config: "b" },
    { id: "c", name, config: "c" },
    { id: "off", name, config: "off", disabled: { __jsExpr: "1 < 2" } },
  ]);
  assert.deepEqual(log.splice(0), ["+a", "+b", "+c"]);
  const fibers = await follow(loader, [
    { id: "off", name, config: { __jsExpr: "'o' + 'n'" }, disabled: { __jsExpr: "1 > 2" } },
    { id: "b", name, config: "B" },
    { id: "a", name, config: "a" },
  ]);
  assert.deepEqual(log.toSorted(), ["+B", "+on", "-b", "-c"]);
  assert.deepEqual(fibers.slice(1), [b, a]);
});

test("a config that takes its time arrives, also when the same list comes again meanwhile", async () => {
  const log: unknown[] = [];
  const loader = await loaderWith({ probe: (_ctx: Context, config: unknown) => void log.push(config) });
  const { promise, resolve } = Promise.withResolvers<string>();
  loader.ctx.root.provide("answer", promise);
  await follow(loader, [{ id: "a", name: "trellon:probe", config: "early" }]);
  const rows = [{ id: "a", name: "trellon:probe", config: { __jsExpr: "await ctx.get('answer')" } }];
  await loader.tree.root.update(rows);
  await loader.tree.root.update(structuredClone(rows));
  setImmediate(resolve, "late");
  await loader.await();
  assert.deepEqual(log, ["early", "late"]);

  await loader.tree.root.update([{ id: "a", name: "trellon:probe", config: { __jsExpr: "new Promise(() => {})" } }]);
  await follow(loader, [{ id: "a", name: "trellon:probe", disabled: true }]);
  assert.equal(find(loader, "a").fiber, undefined);
});

test("a change of volatile fields alone reaches the running plugin", async () => {
  const limits: { get(): number }[] = [];
  const plugin = {
    name: "limited",
    Config: Schema.object({ limit: Schema.number().volatile(), port: Schema.number().default(1) }),
    apply: (_ctx: Context, config: { limit: { get(): number } }) => void limits.push(config.limit),
  };
  const loader = await loaderWith({ limited: plugin as unknown as Plugin });
  silence(loader);
  let updates = 0;
  loader.ctx.on("loader/volatile-update", () => void (updates += 1));
  await loader.create({ id: "x", name: "trellon:limited", config: { limit: 1 } });
  await loader.await();

  await find(loader, "x").update({ config: { limit: 2 } });
  assert.deepEqual([limits.length, limits[0]?.get(), updates], [1, 2, 1]);
  await assert.rejects(find(loader, "x").update({ config: { limit: "many" } }), /expected number/);
  assert.equal(limits[0]?.get(), 2);
  await find(loader, "x").update({ config: { limit: 3 } });
  await find(loader, "x").fiber?.restart();
  assert.deepEqual([limits.length, limits[1]?.get(), updates], [2, 3, 2]);
  await find(loader, "x").update({ config: { limit: 3, port: 2 } });
  assert.deepEqual([limits.length, updates], [3, 2]);
});

test("a schema that rewrites its input leaves the config as written, so every start resolves the same", async () => {
  const seen: unknown[] = [];
  const longer = Schema.transform(Schema.string(), (key) => `${key}!`);
  const Config = Schema.object({ flags: Schema.bitset({ read: 1 }), sizes: Schema.dict(Schema.number(), longer) });
  const written = { flags: 1, sizes: { a: 1 } };
  const fiber = new Context().plugin(
    { Config, apply: (_ctx: Context, config: unknown) => void seen.push(config) },
    written,
  );
  await fiber;
  await fiber.restart();
  const resolved = { flags: 1, sizes: { "a!": 1 } };
  assert.deepEqual([seen, written], [[resolved, resolved], { flags: 1, sizes: { a: 1 } }]);
});

test("an entry that is refused leaves no trace", async () => {
  const loader = await loaderWith({ idle: () => {} });
  const name = "trellon:idle";
  const created = [loader.create({ id: "a", name }), loader.create({ id: "b", name })];
  await assert.rejects(loader.create({ id: "b", name }), /entry "b" already exists/);
  await assert.rejects(loader.tree.create({ id: "c", name }, loader.tree.root, 5), /has no position 5/);
  await Promise.all(created);
  await loader.await();
  assert.deepEqual(
    loader.entries().map(({ id }) => id),
    ["a", "b"],
  );
});

test("an entry that fails is reported, disturbs no other, and starts anew when its row changes", async () => {
  const picky = (_ctx: Context, config: string): void => {
    if (config === "bad") throw new Error("too bad");
  };
  const loader = await loaderWith({ picky });
  silence(loader);
  await follow(loader, [
    { id: "missing", name: "@quorvane-ai/no-such-plugin" },
    { id: "bad", name: "trellon:picky", config: "bad" },
    { id: "waiting", name: "trellon:picky", inject: ["colour"] },
    { id: "good", name: "trellon:picky" },
    { id: "unknown", name: "trellon:unknown" },
    { id: "no plugin", name: "node:path" },
    { id: "switch", name: "trellon:picky", disabled: { __jsExpr: "nothing.there" } },
  ]);
  const outcomes = new Map(loader.inactive().map(({ entry, outcome }) => [entry.id, outcome]));
  assert.deepEqual([...outcomes.keys()], ["missing", "bad", "waiting", "unknown", "no plugin", "switch"]);
  assert.deepEqual(outcomes.get("waiting"), { kind: "pending", missing: ["colour"] });
  const failure = outcomes.get("bad");
  assert.ok(failure?.kind === "failed" && loader.isActivationFailure(failure.error));
  assert.match(String(failure.error), /too bad/);
  assert.match(String(Reflect.get(outcomes.get("missing") ?? {}, "error")), /no-such-plugin/);
  assert.equal(loader.isActivationFailure(new Error("too bad")), false);

  const { fiber } = find(loader, "bad");
  await find(loader, "bad").update({ config: "better" });
  assert.equal(fiber?.state, FiberState.disposed);
  assert.equal(find(loader, "bad").fiber?.state, FiberState.active);
  await assert.rejects(find(loader, "bad").update({ config: "bad" }), /too bad/);
});

test("a service that moves to another row is free when the new row starts", async () => {
  const provider = (ctx: Context, value: string): void => void ctx.provide("colour", value);
  const loader = await loaderWith({
    provider,
    consumer: { inject: ["colour"], apply: () => () => new Promise(setImmediate) },
  });
  const consumer = { id: "consumer", name: "trellon:consumer" };
  await follow(loader, [{ id: "old", name: "trellon:provider", config: "old" }, consumer]);
  await follow(loader, [{ id: "new", name: "trellon:provider", config: "new" }, consumer]);
  assert.deepEqual(loader.inactive(), []);
  assert.equal(loader.ctx.root.get("colour"), "new");
  await find(loader, "new").update({ id: "new", name: "trellon:provider", config: "newer", inject: [] });
  assert.equal(loader.ctx.root.get("colour"), "newer");
});

test("isolated services are seen in their realm alone", async () => {
  const seen: Record<string, unknown> = {};
  const loader = await loaderWith({
    provider: (ctx: Context, value: string) => void ctx.provide("colour", value),
    reader: { inject: ["colour"], apply: (ctx: Context, reader: string) => void (seen[reader] = ctx.colour) },
  });
  await follow(loader, [
    { id: "open", name: "trellon:provider", config: "open" },
    { id: "own", name: "trellon:provider", config: "own", isolate: { colour: true } },
    { id: "team", name: "trellon:provider", config: "team", isolate: { colour: "team" } },
    { id: "a", name: "trellon:reader", config: "a" },
    { id: "b", name: "trellon:reader", config: "b", isolate: { colour: "team" } },
    { id: "c", name: "trellon:reader", config: "c", isolate: { colour: "nobody" } },
  ]);
  assert.deepEqual(seen, { a: "open", b: "team" });
});

test("a plugin is found beside the tree's source, by its path, and in the installation", async (t) => {
  const directory = await mkdtemp(join(tmpdir(), "loader-"));
  t.after(() => rm(directory, { recursive: true }));
  await writeFile(join(directory, "a #1.mjs"), "export default (ctx, { id, found }) => void found.add(id);");
  await writeFile(
    join(directory, "older.cjs"),
    "exports.__esModule = true; exports.default = require('./a #1.mjs').default;",
  );
  const loader = await loaderWith({});
  loader.ctx.root.baseUrl = pathToFileURL(`${directory}/`).href;
  const found = new Set<string>();
  const path = join(directory, "a #1.mjs");
  const installed = join(directory, "node_modules/own-plugin");
  await mkdir(installed, { recursive: true });
  await writeFile(join(installed, "package.json"), '{ "exports": { "import": "./index.mjs" } }');
  await writeFile(join(installed, "index.mjs"), "export { default } from '../../a%20%231.mjs';");
  const names = ["./a #1.mjs", path, pathToFileURL(path).href, "./older.cjs", "own-plugin"];
  await follow(
    loader,
    names.map((name) => ({ id: name, name, config: { id: name, found } })),
  );
  assert.deepEqual([...found], names);
  assert.equal(loader.unwrapExports(await loader.tree.import("@quorvane-ai/trellon-plugin-loader")), Loader);
});
