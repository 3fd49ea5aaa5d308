export { apply, Config, inject, name } from "./plugin.ts";
export type { AccountTokens } from "./route.ts";
