import { createPolicyDispatcher, type DispatcherOptions } from "./policy-dispatcher.ts";
import type { ProxyPolicy } from "./proxy-policy.ts";
import { isSupportedProxyUrl } from "./proxy-url.ts";
import {
  currentProxyVariables,
  POLICY_VARIABLES,
  type ProxyVariables,
  RUNTIME_FLAG,
  variablesOf,
  writeProxyEnv,
} from "./proxy-variables.ts";

/** The policy of this process, and the variables that it was started with. */
let active: ProxyPolicy | undefined;
let inherited: ProxyVariables | undefined;

/** The policy that was installed last, if any is. */
export function activeProxyPolicy(): ProxyPolicy | undefined {
  return active;
}

/**
 * Makes all requests of this process follow a policy. The function returned undoes that; installs are undone in the
 * reverse order.
 */
export async function installGlobalProxy(
  policy: ProxyPolicy,
  options: DispatcherOptions = {},
): Promise<() => Promise<void>> {
  const previous = active;
  if (policy.source === "none" && previous === undefined) {
    active = policy;
    return async () => {
      active = previous;
    };
  }

  const dispatcher = await createPolicyDispatcher(policy, options);
  const { getGlobalDispatcher, setGlobalDispatcher } = await import("undici");
  const previousDispatcher = getGlobalDispatcher();
  const restoreVariables =
    policy.source === "none" ? writeProxyEnv(inherited ?? currentProxyVariables()) : applyPolicyEnv(policy);
  setGlobalDispatcher(dispatcher);
  active = policy;
  return async () => {
    setGlobalDispatcher(previousDispatcher);
    active = previous;
    restoreVariables();
    await dispatcher.close();
  };
}

/** Tells the programs that this process starts, and what reads the variables in it. */
export function applyPolicyEnv(policy: ProxyPolicy): () => void {
  const previous = inherited;
  inherited ??= currentProxyVariables();
  const restoreVariables = writeProxyEnv(variablesOf(policy));
  return () => {
    restoreVariables();
    inherited = previous;
  };
}

/** What a child gets: a person's own settings as they made them, and the policy where they made none. */
export function proxyEnvironmentForChild(): Record<string, string | undefined> {
  if (active === undefined || active.source === "none" || inherited === undefined) return {};
  const own = inherited;
  const variables: Record<string, string | undefined> = { ...variablesOf(active) };
  const proxyNames = [POLICY_VARIABLES.httpProxy, POLICY_VARIABLES.httpsProxy];
  for (const names of proxyNames) {
    if (names.every((name) => own[name] === undefined)) continue;
    for (const name of names) variables[name] = own[name];
  }
  // The runtime refuses to start with a proxy that it doesn't know.
  const isUnderstood = proxyNames.flat().every((name) => !variables[name] || isSupportedProxyUrl(variables[name]));
  return isUnderstood ? { ...variables, [RUNTIME_FLAG]: "1" } : variables;
}
