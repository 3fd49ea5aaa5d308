export { bypassesProxy, isLoopbackHost, withLoopback } from "./bypass-list.ts";
export { installGlobalProxy, proxyEnvironmentForChild } from "./global-proxy.ts";
export { createPolicyDispatcher, type DispatcherOptions } from "./policy-dispatcher.ts";
export {
  createRouteDispatcher,
  installProxyFromEnvironment,
  type ProxyOptions,
  proxyRouteFor,
} from "./proxy-from-environment.ts";
export {
  type EnvironmentAccessor,
  proxyForUrl,
  type ProxyPolicy,
  type ResolvedProxyPolicy,
  resolveProxyPolicy,
} from "./proxy-policy.ts";
export type { ProxyDiagnostic } from "./proxy-url.ts";
export { clearedProxyEnv } from "./proxy-variables.ts";
