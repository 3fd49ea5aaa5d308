export { apply, inject, name, offloadOldestImages } from "./plugin.ts";
