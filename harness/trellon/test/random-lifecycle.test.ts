/*
 * Drives trees of plugins through random changes and checks that they settle and clean up after
 * themselves. Each seed makes one playground, which takes 80 steps that mostly aren't waited for,
 * so starts, updates and disposals overlap. The test then waits until no fiber moves, compares
 * each state with what its services and parent call for, disposes the root and looks at the
 * account of set-ups. A failing seed is named in the message and can be run again.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as turn } from "node:timers/promises";
import { Context, type Fiber, FiberState } from "@quorvane-ai/trellon";
import { recordLog } from "./recorded-log.ts";

const names = ["a", "b", "c", "d"];

/** Numbers that are the same for the same seed. */
function randomNumbers(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    // `Math.imul` keeps the low 32 bits of the product and `>>> 0` makes the sum unsigned, so the
    // quotient below lies from 0 up to, not including, 1. With `below` 10, a state of 2 ** 31
    // gives 5.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

/** A tree in which plugins come, go and change at random, with an account of what they set up. */
class Playground {
  readonly root = new Context();
  /**
   * Needs `root` to be initialised first, so the order of these two fields matters.
   */
  readonly log = recordLog(this.root);
  readonly fibers: Fiber[] = [];
  readonly faults: string[] = [];
  setUps = 0;
  readonly live = new Set<number>();
  private readonly random: (below: number) => number;
  private readonly provided: (() => Promise<void>)[] = [];

  constructor(seed: number) {
    this.random = randomNumbers(seed);
  }

  async step(): Promise<void> {
    // With no fibers yet the index is 0 and this is undefined, which the branches below allow for.
    const fiber = this.fibers[this.random(this.fibers.length)];
    const action = this.random(10);
    // Four draws in ten add a plugin, so trees grow faster than they shrink.
    if (action < 4) this.plug(fiber && this.random(2) === 0 ? fiber.ctx : this.root);
    else if (action === 4) this.provide();
    else if (action === 5) void this.provided.splice(this.random(this.provided.length), 1)[0]?.();
    else if (action === 6) void fiber?.dispose();
    else if (action === 7) void fiber?.update(this.random(10)).catch(() => undefined);
    else await (action === 8 ? turn() : Promise.resolve());
  }

  private plug(ctx: Context): void {
    // A disposed context refuses registrations, so nothing is applied to it.
    if (ctx.fiber.uid === null) return;
    const inject = names.filter(() => this.random(3) === 0);
    // Injected names are left out, or the plugin would wait for a service that only it might
    // provide.
    const provides = names.filter((name) => !inject.includes(name) && this.random(4) === 0);
    const isSlow = this.random(2) === 0;
    const fails = this.random(12) === 0;
    const apply = async function* (this: Playground, own: Context): AsyncGenerator<() => unknown, void, undefined> {
      yield this.setUp(own, inject);
      for (const name of provides) if (own.get(name) === undefined) own.provide(name, name);
      // Set-ups are registered in several ways, by yield, by a plain effect and by an asynchronous
      // one, so that each way of undoing is put to the test.
      own.effect(() => this.setUp(own, inject));
      if (isSlow) await turn();
      own.effect(async () => this.setUp(own, inject));
      if (fails) throw new Error("chance");
      yield this.setUp(own, inject);
    };
    this.fibers.push(ctx.plugin({ inject, apply: apply.bind(this) }));
  }

  private provide(): void {
    const name = names[this.random(names.length)] ?? "a";
    if (this.root.reflect.props.has(name)) return;
    this.provided.push(this.root.provide(name, name));
  }

  /** Something that must be undone once, while everything the plugin injected is still there. */
  setUp(ctx: Context, inject: string[]): () => Promise<void> {
    this.setUps += 1;
    const id = this.setUps;
    this.live.add(id);
    return async () => {
      // Every third undo takes a turn before it looks, so the injected services must outlast slow
      // disposers too.
      if (id % 3 === 0) await turn();
      if (!this.live.delete(id)) this.faults.push(`${id} was undone twice`);
      for (const name of inject) if (ctx.get(name) !== name) this.faults.push(`${name} was gone before ${id}`);
    };
  }
}

/** Whether a plugin runs or waits as it should: for its services, and for the plugin that it was applied by. */
function isAsItShouldBe({ state, inject, parent }: Fiber): boolean {
  if (state === FiberState.failed || state === FiberState.disposed) return true;
  // A plugin that injects nothing passes `every` and depends on its parent alone.
  const canRun = parent.fiber.state === FiberState.active && [...inject.keys()].every((name) => parent.root.get(name));
  return state === (canRun ? FiberState.active : FiberState.pending);
}

test("whatever plugins do, they come to rest and every effect is undone once", async () => {
  for (let seed = 1; seed <= 150; seed += 1) {
    const playground = new Playground(seed);
    const { root, fibers } = playground;
    for (let count = 0; count < 80; count += 1) await playground.step();
    // One fiber coming to rest can set others moving, hence the loop. Failed fibers reject, hence
    // `allSettled`.
    while (fibers.some(isMoving)) await Promise.allSettled(fibers.map((fiber) => fiber.await()));
    assert.deepEqual(
      fibers.filter((fiber) => !isAsItShouldBe(fiber)),
      [],
      `seed ${seed}`,
    );

    await root.fiber.dispose();
    assert.deepEqual([playground.faults, playground.live.size], [[], 0], `seed ${seed}`);
    assert.ok(
      fibers.every(({ state, uid }) => state === FiberState.disposed && uid === null),
      `seed ${seed}`,
    );
    // Planned failures and clashes over a service name are expected; any other line fails the
    // test.
    assert.deepEqual(
      playground.log.filter((line) => !/: Error: chance|already registered/.test(line)),
      [],
      `seed ${seed}`,
    );
  }
});

function isMoving({ state }: Fiber): boolean {
  return state === FiberState.loading || state === FiberState.unloading;
}
