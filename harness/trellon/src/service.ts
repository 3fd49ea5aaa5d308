import type { Context } from "./context.ts";
import type { EffectResult } from "./effect-result.ts";
import { initKey } from "./keys.ts";

/**
 * Base of every stateful part of a plugin. Constructing one provides it under its name. Reached through another context,
 * its `ctx` is that caller's context: what a method registers through `this.ctx` belongs to the caller's plugin.
 */
export abstract class Service {
  static readonly init: typeof initKey = initKey;

  readonly ctx: Context;
  readonly name: string;

  constructor(ctx: Context, name: string) {
    this.ctx = ctx;
    this.name = name;
    ctx.provide(name, this);
    ctx.fiber.initialize(this);
  }

  /** Runs after construction, as part of the plugin's activation. What it yields or returns are disposers. */
  [initKey]?(): EffectResult;
}
