export { AnonymousEntries, type NamedEntry, NamedEntries } from "./entries.ts";
export { ScopedLayers } from "./scoped-layers.ts";
export { bindScopeParent, type ScopeKey, type ScopeParentBinding, scopeChainOf } from "./scope-chain.ts";
export { createScope, type Scope, scopeOf } from "./scope.ts";
export { carrierKeyOf, type ScopeCarrier, scopeTarget } from "./scope-target.ts";
