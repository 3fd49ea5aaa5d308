import type { Environment } from "../../assembly/server.ts";

/** By `REVEV_CONNECT_ORIGINS`, as in the connector runtime: where requests for a provider go instead of its own address. */
export function originsOf({ REVEV_CONNECT_ORIGINS = "" }: Environment): (origin: string) => string {
  const pairs = REVEV_CONNECT_ORIGINS.split(",").map((pair) => pair.trim().split("="));
  const origins = new Map(pairs.map(([from = "", to = ""]) => [from, to]));
  return (origin) => origins.get(origin) ?? origin;
}
