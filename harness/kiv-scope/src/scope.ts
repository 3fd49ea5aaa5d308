import type { Context } from "@quorvane-ai/trellon";
import { bindScopeParent, type ScopeKey } from "./scope-chain.ts";

const scopeKey = Symbol("scope key");

/** The life of a scope: what is registered through `ctx` belongs to the scope's key and ends with the scope. */
export interface Scope {
  readonly ctx: Context;
  /** Settles when everything is undone. All calls share one disposal. */
  dispose(): Promise<void>;
}

/** Opens a scope for `key` under `ctx`, which ends it at the latest. */
export function createScope(ctx: Context, key: ScopeKey, options: { parent?: ScopeKey } = {}): Scope {
  if (options.parent !== undefined) bindScopeParent(key, options.parent);
  const fiber = ctx.plugin({ name: "scope", apply: () => {} });
  return { ctx: fiber.ctx.extend({ [scopeKey]: key }), dispose: () => fiber.dispose() };
}

/** Whose scope a context belongs to. None for the contexts that belong to everybody. */
export function scopeOf(ctx: Context): ScopeKey | undefined {
  return (ctx as { [scopeKey]?: ScopeKey })[scopeKey];
}
