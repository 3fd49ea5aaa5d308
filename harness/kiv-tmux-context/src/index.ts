export { apply, Config, inject, name } from "./plugin.ts";
