export { Config } from "./config.ts";
export { apply, name } from "./plugin.ts";
