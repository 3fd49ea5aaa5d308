/*
 * Runs groups in a real loader and watches which members start and stop. Probe plugins write
 * "+config" to a shared log when they start and "-config" when they stop, and the tests compare
 * that log after the loader has settled. Most assertions empty the log with splice(0), so that the
 * next one sees only what happened since. The last test looks at the provided service instead of
 * the log.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Context } from "@quorvane-ai/trellon";
import { Group } from "@quorvane-ai/trellon-plugin-group";
import { type Entry, type EntryRow, Loader, members } from "@quorvane-ai/trellon-plugin-loader";

async function start(): Promise<{ loader: Loader; log: string[] }> {
  const root = new Context();
  await root.plugin(Loader);
  const log: string[] = [];
  root.loader.builtins.set("group", Group);
  // The returned function runs when the plugin stops, which is what puts the "-" line in the log.
  root.loader.builtins.set("probe", (_ctx: Context, config: string) => {
    log.push(`+${config}`);
    return () => void log.push(`-${config}`);
  });
  return { loader: root.loader, log };
}

function probe(id: string, config: unknown = id): EntryRow {
  return { id, name: "trellon:probe", config };
}

function group(id: string, ...config: EntryRow[]): EntryRow {
  return { id, name: "trellon:group", config };
}

function idsOf(entries: Entry[]): string[] {
  return entries.map(({ id }) => id);
}

test("members come, go and change without a restart of their group", async () => {
  const { loader, log } = await start();
  await loader.create(group("g", probe("a"), group("h", probe("b", { __jsExpr: "'b' + 1" })), probe("c")));
  await loader.await();
  const outer = loader.resolve("g");
  assert.ok(outer?.subgroup);
  assert.deepEqual(idsOf(members(outer)), ["g", "a", "h", "b", "c"]);
  // Sorted because the order in which members start isn't part of what is tested. "+b1" shows that
  // the expression was evaluated before the probe got it.
  assert.deepEqual(log.splice(0).toSorted(), ["+a", "+b1", "+c"]);
  const { fiber } = outer;

  // a is dropped, b gets a new config and d is new, while c stays equal and so must not show up in
  // the log.
  await outer.update({ config: [group("h", probe("b", "b2")), probe("c"), { name: "trellon:probe", config: "d" }] });
  await loader.await();
  assert.equal(outer.fiber, fiber);
  assert.deepEqual(log.splice(0).toSorted(), ["+b2", "+d", "-a", "-b1"]);

  await loader.tree.create(probe("e"), outer.subgroup, 0);
  // The row for d was given without an id and has received "probe". Position 0 puts e ahead of h.
  assert.deepEqual(idsOf(loader.entries()), ["g", "e", "h", "b", "c", "probe"]);
  assert.deepEqual(
    loader.tree.root.data.map(({ config }) => (config as EntryRow[]).map(({ id }) => id)),
    [["e", "h", "c", "probe"]],
  );

  await loader.tree.remove(outer);
  // "+e" is still here from the creation above, as the log wasn't emptied in between.
  assert.deepEqual(log.splice(0).toSorted(), ["+e", "-b2", "-c", "-d", "-e"]);
  assert.deepEqual(loader.entries(), []);
});

test("a group that waits for a service starts its members with it, and stops them when it goes", async () => {
  const { loader, log } = await start();
  // provide returns a function that withdraws the service. void keeps it from becoming the
  // plugin's own return value.
  loader.builtins.set("provider", (ctx: Context) => void ctx.provide("fuel", 1));
  await loader.create({ ...group("g", probe("a")), inject: ["fuel"] });
  await loader.create({ id: "p", name: "trellon:provider" });
  await loader.await();
  assert.deepEqual(log.splice(0), ["+a"]);
  await loader.resolve("p")?.update({ disabled: true });
  await loader.await();
  assert.deepEqual(log.splice(0), ["-a"]);
  assert.deepEqual(loader.inactive()[0]?.outcome, { kind: "pending", missing: ["fuel"] });
  await loader.resolve("p")?.update({ disabled: false });
  await loader.await();
  assert.deepEqual(log, ["+a"]);
});

test("a group that restarts has its members as they were last changed", async () => {
  const { loader, log } = await start();
  const { root } = loader.ctx;
  const withdraw = root.provide("fuel", 1);
  await loader.create({ ...group("g", probe("a", "old")), inject: ["fuel"] });
  await loader.await();
  // Both changes go to single members and not through a new config for g, so a restart from the
  // config that g was created with would bring back "old" and lose b.
  await loader.resolve("a")?.update({ config: "new" });
  await loader.tree.create(probe("b"), loader.resolve("g")?.subgroup);
  await withdraw();
  // Drops the starts and stops up to here, which leaves only those of the restart.
  log.length = 0;
  root.provide("fuel", 2);
  await loader.await();
  assert.deepEqual(log, ["+new", "+b"]);
});

test("a service is free when another row takes it over, however long its users take to end", async () => {
  const provider = (id: string, disabled = false): EntryRow => ({ id, name: "trellon:provider", config: id, disabled });
  // The service moves from "old" to "new" in three ways: by switching rows on and off, by swapping
  // the plugins of two rows, and by moving from a nested group into another one.
  const cases: [name: string, before: EntryRow[], after: EntryRow[]][] = [
    ["switches", [provider("old"), provider("new", true)], [provider("old", true), provider("new")]],
    ["plugins", [provider("old"), probe("new")], [probe("old"), provider("new")]],
    [
      "groups",
      [group("g", group("inner", provider("old"))), group("h")],
      [group("g", group("inner")), group("h", provider("new"))],
    ],
  ];
  for (const [name, before, after] of cases) {
    const { loader } = await start();
    const { root } = loader.ctx;
    loader.builtins.set("provider", (ctx: Context, value: string) => void ctx.provide("fuel", value));
    // A user of the service that takes a further turn of the event loop to end: setImmediate gets
    // the promise's resolve as its callback. The old provider is thus slow to let go while the new
    // one is due to start.
    root.inject(["fuel"], () => () => new Promise(setImmediate));
    await loader.tree.root.update(before);
    await loader.await();
    await loader.tree.root.update(after);
    await loader.await();
    assert.deepEqual([root.get("fuel"), loader.inactive().length], ["new", 0], name);
  }
});
