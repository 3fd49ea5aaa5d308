import { HarnessError } from "@quorvane-ai/kiv-error";

/** Any object stands for itself: an agent, a revision of a preset, a connected client. */
export type ScopeKey = object;

export interface ScopeParentBinding {
  /** Moves the key under another parent, as when an agent joins a newer revision of its preset. */
  rebind(parent: ScopeKey): void;
}

const parents = new WeakMap<ScopeKey, ScopeKey>();

/** Puts `key` below `parent`: what is aimed at `key`, or looked up for it, then also reaches `parent`. */
export function bindScopeParent(key: ScopeKey, parent: ScopeKey): ScopeParentBinding {
  const rebind = (next: ScopeKey): void => {
    if (isInScopeChain(key, next)) throw new HarnessError("a scope can't be put below itself", "SCOPE_CYCLE");
    parents.set(key, next);
  };
  rebind(parent);
  return { rebind };
}

/** The key and its ancestors, nearest first. */
export function scopeChainOf(scope: ScopeKey | undefined): ScopeKey[] {
  const chain: ScopeKey[] = [];
  for (let key = scope; key !== undefined; key = parents.get(key)) chain.push(key);
  return chain;
}

/** Whether `key` is `scope` or one of its ancestors. */
export function isInScopeChain(key: ScopeKey, scope: ScopeKey): boolean {
  for (let current: ScopeKey | undefined = scope; current !== undefined; current = parents.get(current)) {
    if (current === key) return true;
  }
  return false;
}
