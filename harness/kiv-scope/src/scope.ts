import type { Context } from "@quorvane-ai/trellon";
import { bindScopeParent, type ScopeKey } from "./scope-chain.ts";

const scopeKey = Symbol("scope key");

/** The life of a scope: what is registered through `ctx` belongs to the scope's key and ends with the scope. */
export interface Scope {
  readonly ctx: Context;
  /** Settles when everything is undone. All calls share one disposal. */
  dispose(): Promise<void>;
  /** The fiber's own disposal. A fiber is at rest when that settles, so `dispose` has nothing to add to it. */
  rawDispose(): Promise<void>;
}

/** Opens a scope for `key` under `ctx`, which ends it at the latest. */
export function createScope(ctx: Context, key: ScopeKey, options: { parent?: ScopeKey } = {}): Scope {
  if (options.parent !== undefined) bindScopeParent(key, options.parent);
  const fiber = ctx.plugin({ name: "scope", apply: () => {} });
  const dispose = (): Promise<void> => fiber.dispose();
  return { ctx: fiber.ctx.extend({ [scopeKey]: key }), dispose, rawDispose: dispose };
}

/** Whose scope a context belongs to. None for the contexts that belong to everybody. */
export function scopeOf(ctx: Context): ScopeKey | undefined {
  return (ctx as { [scopeKey]?: ScopeKey })[scopeKey];
}
