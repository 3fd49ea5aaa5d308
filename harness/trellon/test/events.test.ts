/*
 * Exercises the ways to dispatch an event: emit, parallel, serial, bail and waterfall, and the
 * bare dispatch beneath them. Where order matters, listeners append to an array that is then
 * compared whole. Each test builds its own root context, so no listener carries over. Short sleeps
 * separate a listener that fails at once from one that fails after the dispatch has moved on.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { Context } from "@quorvane-ai/trellon";
import { recordLog } from "./recorded-log.ts";

/**
 * Merges the test events into the framework's own interface, so that their names, arguments and
 * results are type-checked below. It has no effect at run time.
 */
declare module "@quorvane-ai/trellon" {
  interface Events {
    "test/event"(value: number): void;
    "test/question"(value: number): string | undefined;
    "test/step"(value: number, next: () => string): string;
  }
}

test("listeners run in order, prepended ones first, and leave with their plugin", async () => {
  const root = new Context();
  const heard: string[] = [];
  const plugin = root.plugin((ctx) => {
    ctx.on("test/event", () => heard.push("plugin"));
    ctx.on("test/event", () => heard.push("plugin, prepended"), true);
  });
  await plugin;
  const stop = root.on("test/event", () => heard.push("root"));
  // The listener emits the same event from inside itself, so it must be gone before it is called,
  // or it would recurse without end. The nested emit runs the other three listeners in full before
  // the outer one goes on to them, hence "once" followed by the same three twice.
  root.once(
    "test/event",
    () => {
      heard.push("once");
      root.emit("test/event", 2);
    },
    { prepend: true },
  );

  root.emit("test/event", 1);
  const all = ["plugin, prepended", "plugin", "root"];
  assert.deepEqual(heard.splice(0), ["once", ...all, ...all]);
  await plugin.dispose();
  root.emit("test/event", 3);
  assert.deepEqual(heard.splice(0), ["root"]);
  void stop();
  root.emit("test/event", 4);
  assert.deepEqual(heard, []);
});

test("a listener that comes or goes during a dispatch doesn't change it", () => {
  const root = new Context();
  const heard: string[] = [];
  // The callback may name stop before its declaration, because it first runs at the emit, when
  // stop is assigned. The running dispatch still calls the removed "second" and doesn't reach
  // "new".
  root.on("test/event", () => {
    heard.push("first");
    void stop();
    root.on("test/event", () => heard.push("new"));
  });
  const stop = root.on("test/event", () => heard.push("second"));
  root.emit("test/event", 1);
  assert.deepEqual(heard, ["first", "second"]);
});

test("a target's filter leaves out contexts, but no global listener", () => {
  const root = new Context();
  const heard: unknown[] = [];
  const [near, far] = [root.extend({}), root.extend({})];
  const target = { [Context.filter]: (ctx: Context) => ctx === near };
  // A function expression rather than an arrow, because the test also checks that the target
  // arrives as the receiver.
  near.on("test/event", function () {
    heard.push(["near", this]);
  });
  far.on("test/event", () => heard.push("far"));
  far.on("test/event", () => heard.push("far, global"), { global: true });
  root.emit(target, "test/event", 1);
  assert.deepEqual(heard, [["near", target], "far, global"]);
});

test("`emit` stops at a listener that throws and logs one that fails later", async () => {
  const root = new Context();
  const log = recordLog(root);
  // This failure is a rejected promise, which emit doesn't wait for, so the next listener still
  // runs and throws straight to the caller.
  root.on("test/event", async () => {
    throw new Error("later");
  });
  root.on("test/event", () => {
    throw new Error("now");
  });
  root.on("test/event", () => log.push("never"));
  assert.throws(() => root.emit("test/event", 1), { message: "now" });
  // Gives the rejection time to reach the log. The anchored pattern then also proves that neither
  // "now" nor "never" was recorded.
  await sleep(1);
  assert.match(log.join(), /^later$/);
});

test("`parallel` runs every listener to its end and fails with all failures", async () => {
  const root = new Context();
  let finished = false;
  // The names tell when each error occurs, not where it is registered. The expected list has late
  // first, so failures are collected in the order of the listeners, not of time.
  const [late, early] = [new Error("late"), new Error("early")];
  root.on("test/event", async () => {
    await sleep(2);
    throw late;
  });
  root.on("test/event", () => {
    throw early;
  });
  root.on("test/event", async () => {
    await sleep(5);
    finished = true;
  });
  await assert.rejects(root.parallel("test/event", 1), (error: AggregateError) => {
    assert.deepEqual([error.errors, finished], [[late, early], true]);
    return true;
  });
});

test("`serial` waits for each listener and ends with the first failure", async () => {
  const root = new Context();
  const log: string[] = [];
  root.on("test/event", async () => {
    await sleep(1);
    log.push("first");
  });
  root.on("test/event", async (value) => {
    log.push("second");
    if (value === 2) throw new Error("stop");
  });
  root.on("test/event", () => log.push("third"));
  await root.serial("test/event", 1);
  // With 2 the second listener throws, so the log of this run ends at "second" and has no other
  // "third".
  await assert.rejects(root.serial("test/event", 2), { message: "stop" });
  assert.deepEqual(log, ["first", "second", "third", "first", "second"]);
});

test("`bail` answers with the first result", () => {
  const root = new Context();
  root.on("test/question", () => undefined);
  // An empty string is an answer although it is falsy; undefined passes the question on. So 1
  // gives "" and 0 reaches "last".
  root.on("test/question", (value) => (value > 0 ? "" : undefined));
  root.on("test/question", () => "last");
  assert.deepEqual([root.bail("test/question", 1), root.bail("test/question", 0)], ["", "last"]);
});

test("`waterfall` wraps the listeners around the inner step", () => {
  const root = new Context();
  assert.equal(
    root.waterfall("test/step", 1, () => "inner"),
    "inner",
  );
  // The listener registered first is the outermost. With 0 it returns without calling next, so
  // neither the second listener nor the inner step runs.
  root.on("test/step", (value, next) => (value === 0 ? "ended" : `a(${next()})`));
  root.on("test/step", (value, next) => `b(${next()}${value === 2 ? next() : ""})`);
  assert.equal(
    root.waterfall("test/step", 1, () => "inner"),
    "a(b(inner))",
  );
  assert.equal(
    root.waterfall("test/step", 0, () => assert.fail("the chain has ended")),
    "ended",
  );
  // With 2 the second listener calls next twice, and the second call throws instead of running the
  // inner step again.
  assert.throws(() => root.waterfall("test/step", 2, () => ""), { message: "next() called multiple times" });
});

test("a dispatch observer can veto an event before any listener runs; framework events aren't shown to it", async () => {
  const root = new Context();
  const seen: unknown[] = [];
  const heard: number[] = [];
  const target = {};
  root.on("test/event", (value) => heard.push(value));
  root.on("internal/dispatch", (mode, name, args, aimedAt) => {
    // Records a copy of the arguments before the veto, so the refused event appears in seen but
    // not in heard.
    seen.push([mode, name, [...args], aimedAt]);
    if (args[0] === 2) throw new Error("veto");
  });
  // Applying a plugin between the registration and the first emit leaves no entry in seen.
  await root.plugin(() => {});
  root.emit("test/event", 1);
  assert.throws(() => root.emit(target, "test/event", 2), { message: "veto" });
  assert.deepEqual(heard, [1]);
  assert.deepEqual(seen, [
    ["emit", "test/event", [1], undefined],
    ["emit", "test/event", [2], target],
  ]);
});

test("a dispatch can be left to the caller", () => {
  const root = new Context();
  const receivers: unknown[] = [];
  root.on("test/event", function (value) {
    receivers.push([this, value]);
  });
  const target = {};
  // The dispatch takes the target and the name out of this very array, so the loop spreads just
  // the 1 that remains. The target reaches the listener as its receiver.
  const args = [target, "test/event", 1];
  for (const listener of root.events.dispatch("emit", args)) listener(...args);
  assert.deepEqual([args, receivers], [[1], [[target, 1]]]);
});

test("update hooks run in order, prepended ones first, and end with their plugin", async () => {
  const root = new Context();
  const log: string[] = [];
  const plugin = root.plugin((ctx) => {
    for (const [name, prepend] of [
      ["a", false],
      ["b", false],
      ["c", true],
    ] as const) {
      ctx.on(
        "internal/update",
        (_, next) => {
          log.push(name);
          return next();
        },
        prepend,
      );
    }
  });
  await plugin;
  // The fiber is passed first, as the target, and the empty object is the argument that the hooks
  // ignore. After the plugin is disposed, the same call goes straight to the inner step.
  const update = (): unknown => root.waterfall(plugin, "internal/update", {}, () => log.push("inner"));
  update();
  assert.deepEqual(log.splice(0), ["c", "a", "b", "inner"]);
  await plugin.dispose();
  update();
  assert.deepEqual(log, ["inner"]);
});
