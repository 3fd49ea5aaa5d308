/**
 * Exports nothing, and the empty export just makes it a module.
 */
export {};
