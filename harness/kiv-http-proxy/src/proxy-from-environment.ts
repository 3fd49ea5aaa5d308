import { layChildVariables } from "@quorvane-ai/kiv-subprocess";
import type { Dispatcher } from "undici";
import { activeProxyPolicy, installGlobalProxy, proxyEnvironmentForChild } from "./global-proxy.ts";
import { createPolicyDispatcher, type DispatcherOptions } from "./policy-dispatcher.ts";
import {
  type EnvironmentAccessor,
  processEnvironment,
  type ProxyPolicy,
  proxyForUrl,
  resolveProxyPolicy,
} from "./proxy-policy.ts";
import type { ProxyDiagnostic } from "./proxy-url.ts";

export interface ProxyOptions extends DispatcherOptions {
  /** Called for variables that can't be used. By default they are warnings of the process. */
  readonly report?: (diagnostic: ProxyDiagnostic) => void;
}

/** Makes this process and its children follow the proxy variables that it was started with, until it is undone. */
export async function installProxyFromEnvironment(options: ProxyOptions = {}): Promise<() => Promise<void>> {
  const uninstall = await installGlobalProxy(resolveAndReport(processEnvironment, options), options);
  const withdraw = layChildVariables(proxyEnvironmentForChild);
  return async () => {
    withdraw();
    await uninstall();
  };
}

/** A dispatcher that follows the proxy variables of an environment. Whoever asked for it closes it. */
export function createRouteDispatcher(env: EnvironmentAccessor, options: ProxyOptions = {}): Promise<Dispatcher> {
  return createPolicyDispatcher(resolveAndReport(env, options), options);
}

/** The proxy that requests to a URL go through, for clients that make their own connections. */
export function proxyRouteFor(url: string | URL, env?: EnvironmentAccessor): string | undefined {
  // An install rewrites the variables of this process, and they no longer tell which of them were refused.
  const installed = env ? undefined : activeProxyPolicy();
  return proxyForUrl(installed ?? resolveProxyPolicy(env ?? processEnvironment).policy, new URL(url));
}

function resolveAndReport(env: EnvironmentAccessor, { report = warn }: ProxyOptions): ProxyPolicy {
  const { policy, diagnostics } = resolveProxyPolicy(env);
  for (const diagnostic of diagnostics) report(diagnostic);
  return policy;
}

function warn({ message }: ProxyDiagnostic): void {
  process.emitWarning(message);
}
