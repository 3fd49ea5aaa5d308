import type { Server } from "./server.ts";

/** "local" on the person's own computer. Any other tier switches off what needs that computer. */
export function tierOf({ env, loginMode }: Pick<Server, "env" | "loginMode">): string {
  return env.PLENVARO_TIER?.trim() || (loginMode === "local" ? "local" : "server");
}
