import { Context } from "@quorvane-ai/trellon";
import { isInScopeChain, type ScopeKey } from "./scope-chain.ts";
import { scopeOf } from "./scope.ts";

type ContextFilter = (listener: Context) => boolean;

/** The first argument of a dispatch that is meant for one scope. */
export interface ScopeCarrier {
  readonly [Context.filter]: ContextFilter;
}

const carrierKeys = new WeakMap<object, ScopeKey>();

/**
 * Aims events at `key`: they reach listeners without a scope and those in the scope of `key` or of its ancestors, never
 * a sibling's. A filter that `base` carries has to agree.
 */
export function scopeTarget(base: object, key: ScopeKey): ScopeCarrier {
  const carrier: ScopeCarrier = {
    [Context.filter]: (listener) => {
      const baseFilter = (base as Partial<ScopeCarrier>)[Context.filter];
      if (baseFilter !== undefined && !baseFilter.call(base, listener)) return false;
      const scope = scopeOf(listener);
      return scope === undefined || isInScopeChain(scope, key);
    },
  };
  carrierKeys.set(carrier, key);
  return carrier;
}

/** The key that a carrier was made for. A listener finds the carrier in its `this`. */
export function carrierKeyOf(carrier: unknown): ScopeKey | undefined {
  return typeof carrier === "object" && carrier !== null ? carrierKeys.get(carrier) : undefined;
}
