/*
 * Runs the domain plugin in a real context tree on backends in memory, and checks what callers,
 * listeners and the backend each get to see. Most tests start from a helper that mounts the plugin
 * and then supplies the backend it waits for. Some reach past the domain into the unit's maps, to
 * plant data that a put would refuse or to look at what the backend was given.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { Storage, StorageError, storageBackendServiceKey } from "@quorvane-ai/kiv-storage";
import { Schema } from "@quorvane-ai/plaxen";
import { Context } from "@quorvane-ai/trellon";
import * as storageDomain from "../src/index.ts";
import { MemoryBackend } from "./memory-backend.ts";

const spec = {
  name: "workspace",
  version: 2,
  compatibleVersions: [1],
  tables: { workspaces: Schema.object({ path: Schema.string().required() }).required() },
  global: Schema.object({ order: Schema.array(Schema.string().required()).required() }).required(),
};

/** A context tree with the domain facility on a backend in memory. */
async function mounted(): Promise<{ root: Context; backend: MemoryBackend; domains: storageDomain.DomainFacility }> {
  const root = new Context();
  const backend = new MemoryBackend();
  await root.plugin(Storage);
  await root.plugin(storageDomain, { backend: "memory" });
  // The plugin is loaded but still waits for the backend "memory", so there is no facility yet.
  assert.equal(root.get("storageDomain"), undefined);
  await provide(root, "memory", backend);
  return { root, backend, domains: root.storageDomain };
}

async function provide(root: Context, kind: string, backend: MemoryBackend): Promise<void> {
  // Listens before the backend's plugin is added, so that the announcement can't be missed.
  const appeared = new Promise((resolve) => {
    root.on("internal/service", (name) => name === "storageDomain" && resolve(undefined));
  });
  root.plugin((ctx: Context) => {
    // Registered before its key is provided: the key lets the facility start, and opening a domain
    // then looks the backend up in the registry.
    ctx.effect(() => ctx.root.storage.backend.register(kind, backend));
    ctx.provide(storageBackendServiceKey(kind), backend);
  });
  await appeared;
}

test("records are read as they were written, also after the domain was opened again", async () => {
  const { root, backend, domains } = await mounted();
  const changes: unknown[] = [];
  root.on("domain/changed", (change) => void changes.push(change));
  const domain = await domains.open(spec);
  const workspaces = domain.table("workspaces");

  const record = { path: "/a" };
  const writing = workspaces.put("a", record);
  // The put took its copy before it first awaited anything, so "/a" is what gets stored.
  record.path = "changed by its caller";
  await Promise.all([writing, workspaces.put("b", { path: "/b" }), workspaces.put("c", { path: "/c" })]);
  await domain.global.put({ order: ["b", "a"] });
  // The repeated "c" is dropped and "unknown" is filtered out, which leaves one deletion and the
  // answer 1.
  assert.equal(await workspaces.deleteMany(["c", "unknown", "c"]), 1);
  // With nothing to delete no change is written, so the list below has a single entry without a
  // value, the one for "c".
  assert.equal(await workspaces.delete("unknown"), false);
  // Without this the next open would be rejected as "already-open".
  await domain.close();

  const reopened = await domains.open(spec);
  assert.deepEqual(reopened.table("workspaces").entries(), [
    ["a", { path: "/a" }],
    ["b", { path: "/b" }],
  ]);
  assert.deepEqual(reopened.global.get(), { order: ["b", "a"] });
  assert.deepEqual(changes, [
    { domain: "workspace", table: "workspaces", value: { path: "/a" } },
    { domain: "workspace", table: "workspaces", value: { path: "/b" } },
    { domain: "workspace", table: "workspaces", value: { path: "/c" } },
    { domain: "workspace", table: "", value: { order: ["b", "a"] } },
    { domain: "workspace", table: "workspaces", value: undefined },
  ]);
  // The strict comparison also shows that a spec without a layout gives a descriptor without that
  // key, not one set to undefined.
  assert.deepEqual(backend.descriptors[0], {
    name: "workspace",
    version: 2,
    tables: ["workspaces"],
    hasGlobal: true,
    compatibleVersions: [1],
  });
});

test("what doesn't match its schema is neither handed out nor stored", async () => {
  const { backend, domains } = await mounted();
  const domain = await domains.open(spec);
  const workspaces = domain.table("workspaces");
  await workspaces.put("a", { path: "/a" });
  // The domain reads from this same unit, so values planted here skip the check that a put makes
  // and meet the schema on reading.
  const medium = backend.media.get("workspace");
  medium?.records("workspaces").set("a", { path: 5 });
  if (medium !== undefined) medium.global = { order: 5 };

  assert.throws(() => workspaces.get("a"), {
    name: "DomainError",
    code: "invalid-record",
    detail: { table: "workspaces", key: "a" },
    message: "domain 'workspace': stored record 'a' in table 'workspaces' does not match its schema",
  });
  assert.throws(() => domain.global.get(), {
    code: "invalid-record",
    detail: { table: "", key: "" },
    message: "domain 'workspace': stored global does not match its schema",
  });
  await assert.rejects(workspaces.put("b", { path: 5 as never }), { code: "invalid-record" });
  await assert.rejects(workspaces.put("b", { path: "/b", at: new Date() } as never), { code: "invalid-record" });
  // Both refused puts failed before they reached the store's queue, so "b" was never written.
  assert.deepEqual(workspaces.keys(), ["a"]);
});

test("a schema brings records of an older version into today's form, and callers can't change what is stored", async () => {
  const { backend, domains } = await mounted();
  const place = Schema.object({ path: Schema.string().required() }).required();
  // A bare string is the older form: "/old" is read as { path: "/old" }. The stored value stays a
  // string, and each read transforms it anew.
  const places = Schema.union([Schema.transform(Schema.string().required(), (path) => ({ path })), place]).required();
  const domain = await domains.open({ name: "places", version: 2, tables: { places } });
  const table = domain.table("places");
  backend.media.get("places")?.records("places").set("old", "/old");
  await table.put("new", { path: "/new" });
  // Each call of entries parses fresh copies, so these changes are gone by the next call.
  for (const [, record] of table.entries()) record.path = "changed by its reader";
  assert.deepEqual(table.entries(), [
    ["old", { path: "/old" }],
    ["new", { path: "/new" }],
  ]);
});

test("a failed write changes nothing, and one that may have landed in part stops the domain until it is reopened", async () => {
  const { backend, domains } = await mounted();
  const domain = await domains.open(spec);
  const workspaces = domain.table("workspaces");
  const fail = (error: Error) => (): never => {
    throw error;
  };

  // A plain error counts as a write that changed nothing, so the store stays usable and the put of
  // "b" goes through.
  backend.beforeWrite = fail(new Error("disk full"));
  await assert.rejects(workspaces.put("a", { path: "/a" }), { code: "write-failed", cause: new Error("disk full") });
  await workspaces.put("b", { path: "/b" });
  assert.deepEqual(workspaces.keys(), ["b"]);

  backend.beforeWrite = fail(new StorageError("unknown-state", "cut off"));
  // Both are asked for while the domain still looks intact. The deletion fails and marks the store
  // broken, and the put, whose turn comes next, is refused before it reaches the unit.
  const [first, queued] = await Promise.allSettled([workspaces.delete("b"), workspaces.put("c", { path: "/c" })]);
  assert.ok(first.status === "rejected" && queued.status === "rejected");
  for (const { reason } of [first, queued]) assert.equal((reason as storageDomain.DomainError).code, "unknown-state");
  assert.throws(() => workspaces.get("b"), { code: "unknown-state" });

  // Closing works on a broken domain because it doesn't go through the check that reads and writes
  // make. The next opening gets a new store over the same unit, where "b" is still present since
  // the deletion was never applied.
  await domain.close();
  assert.deepEqual((await domains.open(spec)).table("workspaces").keys(), ["b"]);
});

test("a listener that fails doesn't make a write fail", async () => {
  const { root, domains } = await mounted();
  const problem = new Error("a listener's own problem");
  const logged: unknown[] = [];
  // Catches what the context reports about a failing listener.
  root.logger = { ...root.logger, error: (error) => void logged.push(error) };
  root.on("domain/changed", () => {
    throw problem;
  });
  const domain = await domains.open(spec);
  await domain.table("workspaces").put("a", { path: "/a" });
  assert.equal(domain.table("workspaces").size, 1);
  assert.deepEqual(logged, [problem]);
});

test("a domain is open once at a time, and an opening that fails can be repeated", async () => {
  const { backend, domains } = await mounted();
  // The first call enters the name before it awaits the backend, so the second is refused even
  // though nothing is open yet.
  const [first, second] = await Promise.allSettled([domains.open(spec), domains.open(spec)]);
  assert.equal(first.status, "fulfilled");
  assert.equal(second.status === "rejected" && (second.reason as storageDomain.DomainError).code, "already-open");

  // Shadows the method on this one object; deleting the property below brings the class's own
  // back.
  backend.open = () => Promise.reject(new Error("not now"));
  await assert.rejects(domains.open({ ...spec, name: "tasks" }), { message: "not now" });
  Reflect.deleteProperty(backend, "open");
  // The failed opening has taken its name out of the facility's map, so this isn't refused as
  // "already-open".
  await domains.open({ ...spec, name: "tasks" });
});

test("open domains finish their writes and close before their backend goes", async () => {
  const root = new Context();
  const [main, other] = [new MemoryBackend(), new MemoryBackend()];
  // One shared log shows the order of events across both backends.
  other.log = main.log;
  await root.plugin(Storage);
  await root.plugin(storageDomain, { backend: "main", routes: { tasks: "other" } });
  const backends = [["main", main] as const, ["other", other] as const].map(([kind, backend]) =>
    root.plugin((ctx: Context) => {
      ctx.effect(() => () => backend.close());
      ctx.effect(() => ctx.root.storage.backend.register(kind, backend));
      ctx.provide(storageBackendServiceKey(kind), backend);
    }),
  );
  let writing: Promise<unknown> | undefined;
  const user = root.inject(["storageDomain"], async (ctx: Context) => {
    const tasks = await ctx.storageDomain.open({ ...spec, name: "tasks" });
    // Not awaited here, so that the write can still be under way when the tree is disposed.
    writing = tasks.table("workspaces").put("a", { path: "/a" });
  });
  await Promise.all(backends);
  await user;
  await root.fiber.dispose();

  await writing;
  // Both backends log their closing here, so only the start of the log is compared.
  assert.deepEqual(main.log.slice(0, 3), ["tasks: put", "tasks closed", "backend closed"]);
  // The route sent "tasks" to the other backend, and the default one was never asked to open
  // anything.
  assert.equal(main.descriptors.length, 0);
});
