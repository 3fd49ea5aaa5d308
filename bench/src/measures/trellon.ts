/*
 * Holds three races for the plugin context: events against Node's `EventEmitter`, a service method
 * against a plain object behind proxies, and a long chain of plugins against one half as long. The
 * first two set up their context in `prepare` and time synchronous loops through `repeat`. The
 * chains build a new context inside the timed part, because starting is what they measure.
 */
import { EventEmitter } from "node:events";
import { Context, Service } from "@quorvane-ai/trellon";
import type { Measure } from "../measure.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    benchCounter: Counter;
  }
  interface Events {
    "bench/event"(payload: { count: number }): void;
  }
}

class Counter extends Service {
  private count = 0;

  constructor(ctx: Context) {
    super(ctx, "benchCounter");
  }

  add(amount: number): number {
    this.count += amount;
    return this.count;
  }
}

/**
 * The trap reads from the target itself, not from the proxy. In `floor.benchCounter.add(1)` the
 * outer proxy answers for `benchCounter` and the inner one for `add`. `this` is then the inner
 * proxy, so reading `this.count` passes the trap as well.
 */
function bareProxy<T extends object>(target: T): T {
  return new Proxy(target, { get: (object, name) => object[name as keyof T] });
}

const emit: Measure = {
  name: "emit to 10 listeners",
  limit: 8,
  prepare() {
    const emitter = new EventEmitter();
    const root = new Context();
    const payload = { count: 0 };
    for (let index = 0; index < 10; index += 1) {
      // Gives both emitters ten listeners with the same small task. They share one payload, whose
      // count rises by 10 × 50,000 with each run of either side.
      emitter.on("bench/event", (event: { count: number }) => (event.count += 1));
      root.on("bench/event", (event) => (event.count += 1));
    }
    return {
      floor: () => repeat(50_000, () => emitter.emit("bench/event", payload)),
      work: () => repeat(50_000, () => root.emit("bench/event", payload)),
      end: () => root.fiber.dispose(),
    };
  },
};

const serviceCall: Measure = {
  name: "a method call on ctx.service",
  limit: 4,
  async prepare() {
    const root = new Context();
    await root.plugin(Counter);
    // The service is called through the context of a plugin that injects it, not through the root.
    // The plugin is awaited first, so that it has started when its `ctx` is used.
    const caller = root.plugin({ name: "caller", inject: ["benchCounter"], apply: () => undefined });
    await caller;
    const { ctx } = caller;
    const bare = {
      count: 0,
      add(amount: number) {
        this.count += amount;
        return this.count;
      },
    };
    const floor = bareProxy({ benchCounter: bareProxy(bare) });
    return {
      floor: () => repeat(200_000, () => floor.benchCounter.add(1)),
      work: () => repeat(200_000, () => ctx.benchCounter.add(1)),
      end: () => root.fiber.dispose(),
    };
  },
};

const start: Measure = {
  name: "start of 2,000 chained plugins, against 1,000",
  limit: 2.5,
  // Doubling the chain doubles a linear cost and quadruples a quadratic one; 2.5 lies between.
  prepare: () => ({ floor: () => startChain(1_000), work: () => startChain(2_000) }),
};

/** Each plugin needs the service of the one before it, and they come in the wrong order. */
async function startChain(length: number): Promise<void> {
  const root = new Context();
  // With a length of 3, the first plugin is `link 3` and needs `link 2`, the second is `link 2`
  // and needs `link 1`, and the last is `link 1` and needs `link 0`.
  const fibers = Array.from({ length }, (_, index) =>
    root.plugin({
      name: `link ${length - index}`,
      inject: [`link ${length - index - 1}`],
      apply: (ctx) => ctx.provide(`link ${length - index}`, true),
    }),
  );
  // Comes after all registrations, so that the whole chain is still waiting when its first link
  // appears.
  root.provide("link 0", true);
  // Reversed, the fibers are awaited from `link 1` upwards, the order in which their needs are
  // met.
  for (const fiber of fibers.reverse()) await fiber;
  if (root.get(`link ${length}`) !== true) throw new Error("the chain did not start");
}

function repeat(times: number, action: () => unknown): void {
  for (let time = 0; time < times; time += 1) action();
}

export const measures: Measure[] = [emit, serviceCall, start];
