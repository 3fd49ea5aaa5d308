import type { Environment } from "../assembly/server.ts";
import { pickProxyEnv } from "./proxy-address.ts";
import { createSystemProxyReader } from "./system-proxy.ts";

const systemProxy = createSystemProxyReader();

/** For a child program: the proxy that the server was given, else the one that the person set up for the whole computer. */
export async function wayOut(env: Environment): Promise<Environment> {
  const given = pickProxyEnv(env);
  const system = Object.keys(given).length > 0 ? undefined : await systemProxy();
  return system ? { HTTPS_PROXY: system.url, NO_PROXY: system.bypass.join(",") } : given;
}
