import type { ProxyPolicy } from "./proxy-policy.ts";

export type ProxyVariables = Readonly<Record<string, string | undefined>>;

/** The variables under which programs look for each part of a policy. */
export const POLICY_VARIABLES = {
  httpProxy: ["http_proxy", "HTTP_PROXY"],
  httpsProxy: ["https_proxy", "HTTPS_PROXY"],
  noProxy: ["no_proxy", "NO_PROXY"],
} as const satisfies Partial<Record<keyof ProxyPolicy, readonly string[]>>;

/** Makes a child on the harness's own runtime follow the variables. */
export const RUNTIME_FLAG = "NODE_USE_ENV_PROXY";

export function currentProxyVariables(): ProxyVariables {
  return Object.fromEntries(
    Object.values(POLICY_VARIABLES)
      .flat()
      .map((name) => [name, process.env[name]]),
  );
}

export function variablesOf(policy: ProxyPolicy): ProxyVariables {
  return Object.fromEntries(
    (["httpProxy", "httpsProxy", "noProxy"] as const).flatMap((field) =>
      POLICY_VARIABLES[field].map((name) => [name, policy[field]]),
    ),
  );
}

/** Sets the proxy variables of this process, and removes those without a value. The function returned puts them back. */
export function writeProxyEnv(values: ProxyVariables): () => void {
  const before = currentProxyVariables();
  assign(before, values);
  return () => assign(before, before);
}

/** Lays over a child's environment so that no proxy is left in it. */
export function clearedProxyEnv(): Record<string, undefined> {
  const names = [...Object.values(POLICY_VARIABLES).flat(), "all_proxy", "ALL_PROXY", RUNTIME_FLAG];
  return Object.fromEntries(names.map((name) => [name, undefined]));
}

function assign(names: ProxyVariables, values: ProxyVariables): void {
  for (const name of Object.keys(names)) {
    const value = values[name];
    if (value === undefined) delete process.env[name];
    else process.env[name] = value;
  }
}
