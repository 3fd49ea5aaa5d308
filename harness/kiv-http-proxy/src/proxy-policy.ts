import { bypassesProxy, isLoopbackHost, withLoopback } from "./bypass-list.ts";
import { acceptProxyUrl, type ProxyAcceptance, type ProxyCandidate, type ProxyDiagnostic } from "./proxy-url.ts";

/** Which requests go through which proxy. */
export interface ProxyPolicy {
  readonly httpProxy?: string;
  readonly httpsProxy?: string;
  /** Hosts that are reached directly, with commas between them. */
  readonly noProxy: string;
  /** "none" is the policy without a proxy. */
  readonly source: "env" | "none";
}

export interface EnvironmentAccessor {
  get(name: string): string | undefined;
}

export interface ResolvedProxyPolicy {
  readonly policy: ProxyPolicy;
  readonly diagnostics: readonly ProxyDiagnostic[];
}

export const processEnvironment: EnvironmentAccessor = { get: (name) => process.env[name] };

/** A variable that can't be followed makes its scheme connect directly: another proxy might not be meant for it. */
export function resolveProxyPolicy(env: EnvironmentAccessor): ResolvedProxyPolicy {
  const diagnostics: ProxyDiagnostic[] = [];
  const [forAll, forHttp, forHttps] = ["all_proxy", "http_proxy", "https_proxy"].map((name) =>
    acceptProxyUrl(read(env, name), diagnostics),
  );
  const httpProxy = chosen(forHttp, chosen(forAll));
  const httpsProxy = chosen(forHttps, chosen(forAll) ?? httpProxy);
  if (httpProxy === undefined && httpsProxy === undefined) {
    return { policy: { noProxy: "", source: "none" }, diagnostics };
  }
  const policy: ProxyPolicy = {
    ...(httpProxy !== undefined && { httpProxy }),
    ...(httpsProxy !== undefined && { httpsProxy }),
    noProxy: withLoopback(read(env, "no_proxy")?.value),
    source: "env",
  };
  return { policy, diagnostics };
}

/** The proxy that requests to a URL go through, and none when they go straight there. */
export function proxyForUrl(policy: ProxyPolicy, url: URL): string | undefined {
  if (isLoopbackHost(url.hostname) || bypassesProxy(policy.noProxy, url)) return undefined;
  return url.protocol === "https:" ? policy.httpsProxy : policy.httpProxy;
}

/** Both spellings are in use. The lower one wins, as in most programs; an empty value is none. */
function read(env: EnvironmentAccessor, name: string): ProxyCandidate | undefined {
  for (const spelling of [name, name.toUpperCase()]) {
    const value = env.get(spelling);
    if (value) return { name: spelling, value };
  }
  return undefined;
}

function chosen(acceptance: ProxyAcceptance | undefined, fallback?: string): string | undefined {
  if (acceptance?.kind === "accepted") return acceptance.value;
  return acceptance?.kind === "rejected" ? undefined : fallback;
}
