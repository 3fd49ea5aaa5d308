/** A variable that names a proxy. */
export interface ProxyCandidate {
  readonly name: string;
  readonly value: string;
}

/** Why a variable isn't followed. It never repeats the value, which may hold a password. */
export interface ProxyDiagnostic {
  readonly kind: "invalid" | "socks";
  /** The name of the variable. */
  readonly origin: string;
  readonly message: string;
}

/**
 * "rejected" is kept apart from "absent" because `chosen` uses its fallback only for an absent
 * variable; a rejected one gives no proxy.
 */
export type ProxyAcceptance =
  | { readonly kind: "absent" }
  | { readonly kind: "rejected" }
  | { readonly kind: "accepted"; readonly value: string };

const SOCKS_SCHEMES = ["socks:", "socks4:", "socks4a:", "socks5:", "socks5h:"];

/**
 * An absent variable adds no diagnostic; a refused one adds exactly one to the caller's array.
 */
export function acceptProxyUrl(candidate: ProxyCandidate | undefined, diagnostics: ProxyDiagnostic[]): ProxyAcceptance {
  if (candidate === undefined) return { kind: "absent" };
  const { name, value } = candidate;
  if (isSupportedProxyUrl(value)) return { kind: "accepted", value };
  // `URL.parse` returns null for a bad URL where the constructor would throw.
  diagnostics.push(diagnose(name, URL.parse(value)?.protocol));
  return { kind: "rejected" };
}

export function isSupportedProxyUrl(value: string): boolean {
  return ["http:", "https:"].includes(URL.parse(value)?.protocol ?? "");
}

function diagnose(name: string, scheme: string | undefined): ProxyDiagnostic {
  if (scheme === undefined) {
    return { kind: "invalid", origin: name, message: `${name} is not a valid URL; connecting directly` };
  }
  const isSocks = SOCKS_SCHEMES.includes(scheme);
  const reason = isSocks ? "names a SOCKS proxy, which is not supported" : `uses the unsupported ${scheme}// scheme`;
  return {
    kind: isSocks ? "socks" : "invalid",
    origin: name,
    message: `${name} ${reason}; connecting directly for that scheme — set an http:// or https:// proxy URL instead`,
  };
}
