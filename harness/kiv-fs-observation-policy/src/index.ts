export { apply, name } from "./plugin.ts";
