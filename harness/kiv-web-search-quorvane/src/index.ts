export { apply, Config, inject, name } from "./plugin.ts";
export { QuorvaneSearchProvider } from "./provider.ts";
