/*
 * Checks who may reach a service, and on whose behalf it then acts. A plugin sees a service
 * through a view of its own: what the service registers belongs to the calling plugin, while the
 * services it reads for itself are those it injected. Most of the first tests share a root with a
 * depot and a shelf that needs it; later ones cover isolation, replacing values, computed and
 * forwarded properties, refusals and the base URL. Results are largely gathered in lists and
 * compared as a whole.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Context, FiberState, originalOf, Service } from "@quorvane-ai/trellon";
import { recordLog } from "./recorded-log.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    shelf: Shelf;
    depot: string;
    double: number;
    putBook: (book: string) => unknown;
    books: string[];
  }
  interface Events {
    "shelf/put"(book: string, shelf?: Shelf): void;
  }
}

/** Injects `depot` itself; those who call it don't. */
class Shelf extends Service {
  static readonly inject = ["depot"];
  books: string[] = [];

  constructor(ctx: Context) {
    super(ctx, "shelf");
  }

  get place(): string {
    // Mixes both sides on purpose: `depot` comes from the shelf's own injection, and the name is
    // that of the plugin calling, as in "cellar for ann".
    return `${this.ctx.depot} for ${this.ctx.runtime?.name}`;
  }

  put(book: string): string {
    this.ctx.effect(() => {
      // The assignment is made through the caller's view and has to arrive in the one shelf behind
      // all views.
      this.books = [...this.books, book];
      return () => (this.books = this.books.filter((other) => other !== book));
    });
    return this.place;
  }

  watch(heard: string[]): void {
    this.ctx.on("shelf/put", (book) => heard.push(book));
  }
}

async function openShelf(): Promise<Context> {
  const root = new Context();
  // The shelf injects `depot`, so it can't start without this provider.
  await root.plugin({ name: "owner", apply: (ctx) => ctx.provide("depot", "cellar") });
  await root.plugin(Shelf);
  return root;
}

test("what a service registers for a caller ends with the caller, and it reads its own services meanwhile", async () => {
  const root = await openShelf();
  const heard: string[] = [];
  const places: string[] = [];
  const apply = (book: string) => (ctx: Context) => {
    // Reading the property twice must give the same view, or comparing services within a plugin
    // would fail.
    assert.equal(ctx.shelf, ctx.shelf);
    places.push(ctx.shelf.put(book));
    ctx.shelf.watch(heard);
  };
  const ann = root.plugin({ name: "ann", inject: ["shelf"], apply: apply("A") });
  const ben = root.plugin({ name: "ben", inject: ["shelf"], apply: apply("B") });
  await ann;
  await ben;
  assert.deepEqual(places, ["cellar for ann", "cellar for ben"]);

  await ann.dispose();
  // Sent after ann is gone, so only ben's listener hears it and the list holds one C, not two.
  root.emit("shelf/put", "C");
  assert.deepEqual([root.shelf.books, heard], [["B"], ["C"]]);
  // Two plugins get different views, and `originalOf` leads both back to one and the same object.
  assert.notEqual(root.shelf, ben.ctx.shelf);
  assert.equal(originalOf(root.shelf), originalOf(ben.ctx.shelf));
});

test("a listener gets services as its own plugin sees them", async () => {
  const root = await openShelf();
  const listener = root.plugin({
    name: "listener",
    apply: (ctx) => ctx.on("shelf/put", (book, shelf) => shelf?.put(`${book} heard`)),
  });
  await listener;
  // The root's view is sent, but the listener's `put` counts as the listener's own: disposing the
  // listener takes the book away again.
  root.emit("shelf/put", "A", root.shelf);
  assert.deepEqual(root.shelf.books, ["A heard"]);
  await listener.dispose();
  assert.deepEqual(root.shelf.books, []);
});

test("properties give what a plugin or one above it injects or provides; anything else needs `get`", async () => {
  const root = await openShelf();
  const reads: Record<string, () => unknown> = {};
  const outer = root.plugin({
    name: "outer",
    inject: ["depot"],
    apply(ctx) {
      ctx.provide("db", "own");
      // Provided under a separate key, so the plain `depot` that the inner plugin reads is still
      // "cellar".
      ctx.isolate("depot", "north").provide("depot", "northern");
      ctx.plugin((inner) => {
        reads["injected above"] = () => inner.depot;
        reads["provided above"] = () => inner.db;
        reads["optional"] = () => inner.get("shelf")?.name;
        reads["not injected"] = () => inner.shelf;
        // This throws although the outer plugin provides a depot under that very key: the right it
        // has to the plain `depot` doesn't carry over to the isolated one.
        reads["beyond an isolation"] = () => inner.isolate("depot", "north").depot;
      });
    },
  });
  await outer;
  // Errors are turned into their messages, so that permitted and refused reads fit into one
  // comparison.
  const outcomes = Object.entries(reads).map(([name, read]) => {
    try {
      return [name, read()];
    } catch (error) {
      return [name, (error as Error).message];
    }
  });
  assert.deepEqual(outcomes, [
    ["injected above", "cellar"],
    ["provided above", "own"],
    ["optional", "shelf"],
    ["not injected", 'cannot get property "shelf" without inject'],
    ["beyond an isolation", 'cannot get property "depot" without inject'],
  ]);
  await outer.dispose();
  // Once the plugin is disposed, even an injected property is refused, with a message of its own.
  assert.throws(() => outer.ctx.depot, { message: 'cannot get required service "depot" in inactive context' });
});

test("a listener can answer for a property that a plugin has no right to, and tell that case from other failures", async () => {
  const root = await openShelf();
  root.on("internal/get", (_ctx, name, error, next) => {
    try {
      return next();
    } catch (failure) {
      // Comparing with `error` by identity singles out the missing right from whatever else `next`
      // may throw. The name is checked too, so `books` below still fails as usual.
      if (failure === error && name === "shelf") return "stand-in";
      throw failure;
    }
  });
  const guest = root.plugin({ inject: ["depot"], apply: () => {} });
  await guest;
  assert.deepEqual([guest.ctx.depot, guest.ctx.shelf], ["cellar", "stand-in"]);
  assert.throws(() => guest.ctx.books, { message: 'cannot get property "books" without inject' });
});

test("an asynchronous function can return a context", async () => {
  const { ctx } = new Context().plugin(() => {});
  // Settling a promise with an object reads its `then`, so a context must let that unknown name be
  // read without throwing.
  assert.equal(await (async () => ctx)(), ctx);
  assert.equal(Context.is(ctx), true);
});

test("plugins under different isolation keys have services of their own", async () => {
  const root = new Context();
  const log: string[] = [];
  // A label is shared by all who use it, so consumers 1 and 3 both get "northern". Without a label
  // the key is unique, and consumer 2 goes on waiting.
  const labelled = root.isolate("depot", "north");
  const hidden = root.isolate("depot");
  const announced: unknown[] = [];
  labelled.on("internal/service", (name, value) => announced.push([name, value]));
  const consumers = [root, labelled, hidden, root.isolate("depot", "north")].map((ctx, index) =>
    ctx.inject(["depot"], (child) => {
      log.push(`${index}: ${child.depot}`);
    }),
  );
  root.provide("depot", "main");
  labelled.provide("depot", "northern");
  assert.throws(() => root.provide("depot"), { message: 'service "depot" is already registered' });
  for (const consumer of consumers) await consumer;
  // Sorted because the order in which consumers start isn't the point here.
  assert.deepEqual(log.sort(), ["0: main", "1: northern", "3: northern"]);
  assert.equal(consumers[2]?.state, FiberState.pending);
  // The listener sits on the labelled context and isn't told of the service that the root provided
  // under the same name.
  assert.deepEqual(announced, [["depot", "northern"]]);
});

test("only the plugin that provides a service can replace its value", async () => {
  const root = new Context();
  const changes: unknown[] = [];
  root.on("internal/service", (name, value) => changes.push([name, value]));
  root.provide("depot", "old");
  assert.equal(root.set("depot", "new"), true);
  // Plain assignment does the same as `set`, and it is announced too.
  root.depot = "newest";
  assert.equal(root.depot, "newest");
  assert.deepEqual(changes, [
    ["depot", "old"],
    ["depot", "new"],
    ["depot", "newest"],
  ]);
  // This plugin can see the depot but belongs to another fiber than the one that provided it, so
  // replacing the value is refused.
  const { ctx } = root.plugin(() => {});
  assert.throws(() => ctx.set("depot", ""), { message: 'cannot set property "depot" in multiple fibers' });
  assert.throws(() => root.set("shelf", ""), { message: 'cannot set property "shelf" without provide' });
});

test("computed and forwarded properties are on every context until their effect ends", async () => {
  const root = await openShelf();
  const end = root.accessor("double", { get: () => 2 });
  const endMixin = root.mixin("shelf", { put: "putBook", books: "books" });
  // `putBook` is taken off the context and called on its own, yet the book still belongs to the
  // guest.
  const guest = root.plugin({ name: "guest", apply: ({ putBook }) => void putBook("A") });
  await guest;
  assert.deepEqual([guest.ctx.double, guest.ctx.books], [2, ["A"]]);
  // B is merely assigned, not registered by an effect. Disposing the guest therefore removes A and
  // leaves B.
  guest.ctx.books = ["A", "B"];
  await guest.dispose();
  assert.deepEqual(root.shelf.books, ["B"]);

  const taken = (name: string, type: string) => ({ message: `property "${name}" is already declared as ${type}` });
  assert.throws(() => root.accessor("shelf", { get: () => 1 }), taken("shelf", "service"));
  assert.throws(() => root.accessor("double", { get: () => 1 }), taken("double", "accessor"));
  assert.throws(() => root.provide("double"), taken("double", "accessor"));
  // The list follows the order of declaration, and the refused attempts above must not have added
  // to it.
  assert.deepEqual(
    [...root.reflect.props].map(([name, { type }]) => `${type} ${name}`),
    ["service depot", "service shelf", "accessor double", "accessor putBook", "accessor books"],
  );
  await end();
  await endMixin();
  assert.deepEqual([root.double, root.books], [undefined, undefined]);
});

test("a service can refuse plugins, and hears when the last one let go of it", async () => {
  const root = new Context();
  const log = recordLog(root);
  const accepts = (_: unknown, { runtime }: Context): boolean => {
    // Throwing counts as a refusal: the error is logged and the plugin stays pending, like the
    // stranger.
    if (runtime?.name === "broken") throw new Error("can't tell");
    return runtime?.name === "friend";
  };
  root.provide("depot", 1, { accepts, released: () => log.push("released") });
  const [friend, stranger, broken] = ["friend", "stranger", "broken"].map((name) =>
    root.plugin({ name, inject: ["depot"], apply: () => {} }),
  );
  await friend;
  assert.deepEqual(
    [friend, stranger, broken].map((fiber) => fiber?.state),
    [FiberState.active, FiberState.pending, FiberState.pending],
  );
  // The friend was the only one accepted, so its end is what triggers `released`.
  await friend?.dispose();
  assert.deepEqual(log, ["can't tell", "released"]);
});

test("a base URL that is set later reaches the contexts derived before", () => {
  const root = new Context();
  const { ctx } = root.plugin(() => {});
  const derived = ctx.extend({ mark: 1 });
  root.baseUrl = "file:///a/";
  assert.equal(derived.baseUrl, "file:///a/");
  // Set on the plugin's context, this hides the root's value for everything derived from it and
  // leaves the root alone.
  ctx.baseUrl = "file:///b/";
  assert.deepEqual([root.baseUrl, derived.baseUrl], ["file:///a/", "file:///b/"]);
  const other = derived.extend({ baseUrl: "file:///c/" });
  const last = other.extend({});
  assert.deepEqual([last.baseUrl, derived.baseUrl], ["file:///c/", "file:///b/"]);
  // `other` has a base URL of its own, so `last`, which has none, follows this change.
  other.baseUrl = "file:///d/";
  assert.equal(last.baseUrl, "file:///d/");
});
