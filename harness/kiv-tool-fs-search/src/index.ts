export { Config, type SearchConfig } from "./config.ts";
export { apply, inject, name } from "./plugin.ts";
