import type { Dispatcher, Pool as PoolType } from "undici";
import { type ProxyPolicy, proxyForUrl } from "./proxy-policy.ts";

export interface DispatcherOptions {
  /** Lets servers answer in HTTP/2. */
  readonly allowH2?: boolean;
}

/** Sends each request by the policy. The route of an origin is decided once. */
export async function createPolicyDispatcher(
  policy: ProxyPolicy,
  { allowH2 = false }: DispatcherOptions = {},
): Promise<Dispatcher> {
  const { Agent, Pool, ProxyAgent } = await import("undici");
  return new Agent({
    allowH2,
    factory: (origin, options: PoolType.Options) => {
      const uri = proxyForUrl(policy, new URL(origin));
      return uri === undefined ? new Pool(origin, options) : new ProxyAgent({ ...options, uri });
    },
  });
}
