/*
 * Pins down how a plugin's fiber moves between pending, loading, active, failed and disposed, and
 * what is undone on the way. Most tests build a fresh root context, let plugins push to a log, and
 * compare that log with the exact order expected. Disposers run last to first, a provider waits
 * for its dependents, and a failure stays with the plugin that caused it. Where timing matters,
 * promises resolved by hand hold a plugin at a chosen point, so the order of those calls is part
 * of the test.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { Context, type EffectResult, type Fiber, FiberState, Service } from "@quorvane-ai/trellon";
import { recordLog } from "./recorded-log.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    db: { ping(): string };
    late: LateService;
  }
}

class LateService extends Service {
  constructor(ctx: Context) {
    super(ctx, "late");
  }

  /**
   * The pause keeps the service unready long enough for a test to look for it in vain.
   */
  override async *[Service.init](): AsyncGenerator<() => void, void, undefined> {
    await sleep(1);
    yield () => undefined;
  }
}

/**
 * Each row holds a name, a set-up that may register steps through `undo`, and the steps in the
 * order they must be undone. A sequence that yields a and b and returns c gives c, b, a; a yielded
 * undefined counts for nothing.
 */
const undoing: [name: string, setUp: (undo: (name: string) => () => void) => EffectResult, undone: string[]][] = [
  ["nothing", () => undefined, []],
  ["a disposer", (undo) => undo("a"), ["a"]],
  ["a promise of a disposer", async (undo) => undo("a"), ["a"]],
  ["a promise of nothing", async () => undefined, []],
  [
    "a sequence that ends with a disposer",
    function* (undo) {
      yield undo("a");
      yield undefined;
      yield undo("b");
      return undo("c");
    },
    ["c", "b", "a"],
  ],
  [
    "an asynchronous sequence",
    async function* (undo) {
      yield undo("a");
      await sleep(1);
      return undo("b");
    },
    ["b", "a"],
  ],
];

for (const [name, setUp, expected] of undoing) {
  test(`a plugin and an effect may hand back ${name}`, async () => {
    const root = new Context();
    const undone: string[] = [];
    const undo = (step: string) => () => void undone.push(step);

    const fiber = root.plugin(() => setUp(undo));
    await fiber;
    assert.equal(fiber.state, FiberState.active);
    await fiber.dispose();
    // `splice(0)` hands over the steps and empties the list, so the effect below is judged by its
    // own steps alone.
    assert.deepEqual(undone.splice(0), expected);

    const disposeEffect = root.effect(() => setUp(undo));
    await root.fiber;
    await disposeEffect();
    assert.deepEqual(undone, expected);
  });
}

test("any other result is refused", async () => {
  const root = new Context();
  const log = recordLog(root);
  // Text and an array can be iterated and a promise is a permitted result, yet each of these is
  // refused for what it holds. Five results must leave five log lines.
  for (const result of [1, "text", {}, [1], Promise.resolve(1)]) {
    const fiber = root.plugin(() => result as EffectResult);
    await assert.rejects(fiber.await(), new TypeError("Invalid effect"));
    assert.equal(fiber.state, FiberState.failed);
  }
  assert.equal(log.length, 5);
  // An effect throws straight at its caller, while a plugin reports the same error through its
  // fiber's promise.
  assert.throws(() => root.effect(() => 1 as unknown as undefined), new TypeError("Invalid effect"));
});

test("a plugin that uses a service is torn down, however long it takes, before the one that provides it", async () => {
  const root = new Context();
  const errors = recordLog(root);
  const log: string[] = [];
  const provider = root.plugin((ctx) => {
    ctx.provide("db", { ping: () => "pong" });
    return () => log.push("provider");
  });
  const dependent = root.plugin({
    inject: ["db"],
    apply: (ctx) => async () => {
      // The pause gives the provider every chance to go first. Calling `ping` only afterwards
      // shows that the service is still usable during a slow teardown.
      await sleep(20);
      log.push(`dependent ${ctx.db.ping()}`);
    },
  });
  await provider;
  await dependent;
  await provider.dispose();
  assert.deepEqual(log, ["dependent pong", "provider"]);
  // Losing a service doesn't dispose the dependent; it goes back to waiting.
  assert.equal(dependent.state, FiberState.pending);
  assert.deepEqual(errors, []);
});

test("a plugin waits for a service, stops when it is taken back and restarts when it is replaced", async () => {
  const root = new Context();
  const log: unknown[] = [];
  const consumer = root.plugin({
    inject: ["db"],
    apply(ctx) {
      const db = ctx.get("db");
      log.push(["start", db]);
      return () => log.push(["stop", db]);
    },
  });
  // Awaiting a plugin that lacks a service resolves instead of hanging, with the fiber at rest in
  // pending.
  await consumer;
  assert.equal(consumer.state, FiberState.pending);
  assert.deepEqual(
    [...consumer.inject.keys()].filter((name) => root.get(name) === undefined),
    ["db"],
  );

  const takeBack = root.provide("db", 1);
  // Lets the start with 1 finish; without it there might be nothing to stop when the service is
  // taken back.
  await consumer;
  await takeBack();
  assert.deepEqual(log, [
    ["start", 1],
    ["stop", 1],
  ]);
  // Provided and taken back in one go, the value 2 must never reach the consumer: after the first
  // two entries the log holds only the start with 3.
  const withdrawn = root.provide("db", 2)();
  await withdrawn;
  root.provide("db", 3);
  await consumer;
  assert.deepEqual(log.slice(2), [["start", 3]]);
});

test("a plugin that fails to start is undone, stays failed and harms no other", async () => {
  const root = new Context();
  const log = recordLog(root);
  const undone: string[] = [];
  let starts = 0;
  const takeBack = root.provide("db", 1);
  const failing = root.plugin({
    inject: ["db"],
    *apply() {
      starts += 1;
      // Yielded before the throw, so this disposer is already collected and has to run although
      // the start fails.
      yield () => undone.push("collected");
      throw new Error("no start");
    },
  });
  const sibling = root.plugin(() => undefined);
  await assert.rejects(failing.await(), { message: "no start" });
  // Taking the service away and providing it anew must not revive the failed plugin: `starts`
  // stays 1, and awaiting it rejects with the same error as before.
  await takeBack();
  root.provide("db", 2);
  await assert.rejects(failing.await(), { message: "no start" });
  assert.deepEqual(
    [starts, undone, log],
    [1, ["collected"], ["plugin anonymous could not be started: Error: no start"]],
  );
  assert.deepEqual([failing.state, sibling.state], [FiberState.failed, FiberState.active]);
  await failing.dispose();
  assert.deepEqual([failing.state, failing.uid], [FiberState.disposed, null]);
});

test("a plugin that fails because its service went away starts again when that is back", async () => {
  const root = new Context();
  recordLog(root);
  const begun = Promise.withResolvers<void>();
  const lost = Promise.withResolvers<void>();
  let starts = 0;
  const fiber = root.plugin({
    inject: ["db"],
    async apply() {
      starts += 1;
      begun.resolve();
      // The second start returns before the wait, so it can end as active.
      if (starts > 1) return;
      await lost.promise;
      throw new Error("connection lost");
    },
  });
  const takeBack = root.provide("db", 1);
  await begun.promise;
  // Not awaited yet, because the plugin is still held at `lost` and has to fail while the service
  // is being taken back. That order is what sets this case apart from a plain failed start, which
  // isn't retried.
  const taken = takeBack();
  lost.resolve();
  await taken;
  root.provide("db", 2);
  await fiber;
  assert.deepEqual([starts, fiber.state], [2, FiberState.active]);
});

test("a plugin isn't gone before an effect that was ended early is undone", async () => {
  const root = new Context();
  const log: string[] = [];
  const fiber = root.plugin((ctx) => {
    const end = ctx.effect(() => async () => {
      await sleep(5);
      log.push("undone");
    });
    // The effect is ended inside the plugin but not waited for. Disposing the plugin must still
    // wait the five milliseconds until it is undone.
    void end();
  });
  await fiber;
  await fiber.dispose();
  assert.deepEqual(log, ["undone"]);
});

test("a disposer that fails is logged once and keeps no other from running", async () => {
  const root = new Context();
  const log = recordLog(root);
  const undone: number[] = [];
  const fiber = root.plugin(function* () {
    yield () => undone.push(1);
    // Undoing goes from 3 through this failure to 1, so the last entry shows that the rest still
    // runs.
    yield async () => {
      throw new Error("stuck");
    };
    yield () => undone.push(3);
  });
  await fiber;
  await fiber.dispose();
  assert.deepEqual([undone, log], [[3, 1], ["plugin anonymous: Error: stuck"]]);
});

test("disposing a plugin that is still starting ends its sequence and undoes what it yielded", async () => {
  const root = new Context();
  const log: string[] = [];
  const begun = Promise.withResolvers<void>();
  const going = Promise.withResolvers<void>();
  const fiber = root.plugin(async function* () {
    try {
      yield () => log.push("undo 1");
      begun.resolve();
      await going.promise;
      yield () => log.push("undo 2");
      log.push("never");
    } finally {
      log.push("left");
    }
  });
  // Once `begun` resolves, the first disposer has been taken and the sequence is held at `going`.
  await begun.promise;
  // Disposal has to be asked for before `going` is resolved. The sequence then still hands over
  // its second disposer, is ended at that yield so that "never" isn't logged, runs its `finally`,
  // and only then are both steps undone, last first.
  const disposed = fiber.dispose();
  going.resolve();
  await disposed;
  assert.deepEqual(log, ["left", "undo 2", "undo 1"]);
});

test("what a disposer registers is undone too, and after that nothing can be registered", async () => {
  const root = new Context();
  const log: string[] = [];
  // The effect is registered while the plugin is already being torn down, and it must be undone in
  // that same teardown.
  const fiber = root.plugin((ctx) => () => ctx.effect(() => () => log.push("late effect undone")));
  await fiber;
  await fiber.dispose();
  assert.deepEqual(log, ["late effect undone"]);
  const { ctx } = fiber;
  const registrations = [
    () => ctx.effect(() => {}),
    () => ctx.on("internal/plugin", () => {}),
    () => ctx.plugin(() => {}),
  ];
  for (const register of registrations) assert.throws(register, { name: "TrellonError", code: "INACTIVE_EFFECT" });
});

test("an effect that fails undoes what it had set up", async () => {
  const root = new Context();
  const log: string[] = [];
  const setUp = function* (): Generator<() => void, void, undefined> {
    yield () => log.push("undone");
    throw new Error("half way");
  };
  // The error reaches the caller only after the yielded step was undone, which is why the log can
  // be checked without awaiting anything.
  assert.throws(() => root.effect(setUp), { message: "half way" });
  assert.deepEqual(log, ["undone"]);
});

test("a service is there for others once its start hook is done", async () => {
  const root = new Context();
  const states: unknown[] = [];
  const asPlugin = root.plugin(LateService);
  // Read right after the plugin was applied, while the start hook still sleeps, so this records
  // undefined.
  states.push(root.get("late"));
  await asPlugin;
  states.push(root.get("late") instanceof LateService);
  await asPlugin.dispose();
  // Here the service is built inside another plugin's body instead of being the plugin itself. The
  // dependent notes that plugin's state when it starts, and active shows that the hook had
  // finished by then.
  const inPlugin = root.plugin((ctx) => {
    states.push(new LateService(ctx).name);
  });
  const dependent = root.plugin({ inject: ["late"], apply: () => void states.push(inPlugin.state) });
  await inPlugin;
  await dependent;
  assert.deepEqual(states, [undefined, true, "late", FiberState.active]);
});

test("a start hook that fails keeps the plugin from starting", async () => {
  const root = new Context();
  recordLog(root);
  // It doesn't extend `Service`: the start hook counts on a plain class too.
  class Broken {
    async [Service.init](): Promise<void> {
      throw new Error("no disk");
    }
  }
  await assert.rejects(root.plugin(Broken).await(), { message: "no disk" });
});

test("a new config restarts the plugin unless an update hook takes it over", async () => {
  const root = new Context();
  const log: unknown[] = [];
  const fiber: Fiber = root.plugin(
    (ctx: Context, config: { size: number; keep?: boolean }) => {
      log.push(config.size);
      ctx.on("internal/update", function (next, restart) {
        // Not calling `restart` keeps the plugin running. The log goes 1, then 2 through a
        // restart, then "kept by true" without one; the explicit restart afterwards logs 3, so the
        // new config was stored even though the hook took it over.
        return (next as { keep?: boolean }).keep ? log.push(`kept by ${this === fiber}`) : restart();
      });
    },
    { size: 1 },
  );
  await fiber;
  await fiber.update({ size: 2 });
  await fiber.update({ size: 3, keep: true });
  await fiber.restart();
  assert.deepEqual(log, [1, 2, "kept by true", 3]);
});

test("observers that fail can't stop plugins from starting or ending", async () => {
  const root = new Context();
  const log = recordLog(root);
  const fail = (name: string) => (): never => {
    throw new Error(name);
  };
  root.on("internal/status", fail("status"));
  root.on("internal/service", fail("service"));
  // This observer fails with a rejected promise while the two above throw, so both kinds of
  // failure are covered.
  root.on("internal/plugin", async () => fail("plugin")());
  const fiber = root.plugin((ctx) => ctx.provide("db", 1));
  await fiber;
  await fiber.dispose();
  assert.equal(fiber.state, FiberState.disposed);
  // Compared as sets, since how often each event is sent doesn't matter here.
  assert.deepEqual(new Set(log), new Set(["status", "service", "plugin"]));
});

test("a long chain of services starts and ends without exhausting the stack", async () => {
  const root = new Context();
  const length = 5_000;
  // Fiber 0 waits for link 0 and provides link 1, and so on up to fiber 4999, which provides link
  // 5000. Providing link 0 then sets off the whole chain, and disposing the root takes it down
  // again.
  const fibers = Array.from({ length }, (_, index) =>
    root.plugin({ inject: [`link ${index}`], apply: (ctx) => ctx.provide(`link ${index + 1}`, true) }),
  );
  root.provide("link 0", true);
  for (const fiber of fibers) await fiber;
  assert.equal(root.get(`link ${length}`), true);
  await root.fiber.dispose();
  assert.ok(fibers.every((fiber) => fiber.uid === null));
});

test("two trees don't share services, listeners or their end", async () => {
  const [first, second] = [new Context(), new Context()];
  const heard: string[] = [];
  first.provide("db", "first");
  second.provide("db", "second");
  first.on("internal/plugin", () => void heard.push("first"));
  second.on("internal/plugin", () => void heard.push("second"));
  await first.plugin(() => {}).dispose();
  await first.fiber.dispose();
  // Both trees use the name `db`, yet ending the first leaves the second's service in place and
  // its listener unaware.
  assert.deepEqual([heard, first.get("db"), second.get("db")], [["first"], undefined, "second"]);
  assert.equal(second.fiber.state, FiberState.active);
});
