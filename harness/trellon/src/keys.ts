/** On a context or an event target: decides which listeners' contexts an event reaches. */
export const filterKey: unique symbol = Symbol("trellon.filter");

/** On a context: which isolation key it uses for each service name. */
export const isolateKey: unique symbol = Symbol("trellon.isolate");

/** On the context of a caller's view: where the service itself was defined, and from where service names resolve. */
export const definitionSiteKey: unique symbol = Symbol("trellon.definitionSite");

/** The start hook of a class plugin or service. */
export const initKey: unique symbol = Symbol("trellon.init");

/** On a caller's view: the service behind it. */
export const originalKey: unique symbol = Symbol("trellon.original");
