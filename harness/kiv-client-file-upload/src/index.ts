/**
 * Makes this a module without exports or effects when loaded.
 */
export {};
