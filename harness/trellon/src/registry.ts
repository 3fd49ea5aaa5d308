import type { Context } from "./context.ts";
import type { EffectResult } from "./effect-result.ts";
import { Fiber } from "./fiber.ts";
import { injections, isPlugin, type ConfigOf, type Inject, type Plugin, type Runtime } from "./plugin.ts";
import type { ContextTree } from "./tree.ts";

/** The plugins of a context tree, as used through one context. */
export class Registry {
  readonly ctx: Context;
  private readonly tree: ContextTree;

  constructor(ctx: Context, tree: ContextTree) {
    this.ctx = ctx;
    this.tree = tree;
  }

  values(): IterableIterator<Runtime> {
    return this.tree.runtimes.values();
  }

  /**
   * Applies a plugin under this context. It starts as soon as every service it injects is available.
   * `extraInject` names services it waits for beside those it declares.
   */
  plugin<P extends Plugin>(plugin: P, config?: ConfigOf<P>, extraInject?: Inject): Fiber {
    const { ctx, tree } = this;
    ctx.fiber.assertActive();
    if (!isPlugin(plugin)) {
      throw new TypeError("invalid plugin: expected a function, a class or an object with an `apply` method");
    }
    const runtime = this.runtimeOf(plugin);
    const fiber: Fiber = new Fiber(ctx, {
      runtime,
      config,
      inject: new Map([...injections(plugin.inject), ...injections(extraInject)]),
      retire: () => {
        removeFromOwner();
        tree.services.removeConsumer(fiber);
        runtime.fibers.splice(runtime.fibers.indexOf(fiber), 1);
        if (runtime.fibers.length === 0) tree.runtimes.delete(plugin);
      },
    });
    const removeFromOwner = ctx.fiber.collect(() => fiber.dispose());
    runtime.fibers.push(fiber);
    tree.services.addConsumer(fiber);
    fiber.refresh();
    return fiber;
  }

  /** Runs the callback whenever all named services are available, and undoes it when one of them goes away. */
  inject(names: Inject, callback: (ctx: Context) => EffectResult): Fiber {
    return this.plugin({ name: callback.name, inject: names, apply: callback });
  }

  private runtimeOf(plugin: Plugin): Runtime {
    const known = this.tree.runtimes.get(plugin);
    if (known) return known;
    const runtime: Runtime = { plugin, name: plugin.name || "anonymous", Config: plugin.Config, fibers: [] };
    this.tree.runtimes.set(plugin, runtime);
    return runtime;
  }
}
