/*
 * Reduces proxy settings from environment variables to one usable proxy URL, and decides which
 * hosts go direct. An address is cut down to scheme, login, host and port, while a bypass text is
 * split into entries that are matched against the host one by one. proxyFromEnv joins the two: it
 * asks the bypass list first, and looks at the address only for a host that the list leaves alone.
 */
import type { Environment } from "../assembly/server.ts";

const PROXY_SCHEMES: ReadonlySet<string> = new Set(["http:", "https:"]);
const HAS_SCHEME = /^[a-z][a-z\d+.-]*:\/\//i;

/** In the order in which they count. */
const ADDRESS_VARIABLES = ["HTTPS_PROXY", "https_proxy", "ALL_PROXY", "all_proxy", "HTTP_PROXY", "http_proxy"];
const BYPASS_VARIABLES = ["NO_PROXY", "no_proxy"];

/** Scheme, login, host and port. Nothing for what is no HTTP proxy. */
export function normalizeProxyUrl(raw: string | undefined): string | undefined {
  const text = raw?.trim();
  if (!text) return undefined;
  // Without the prefix, "proxy:8080" would parse with "proxy:" as its scheme and be refused below.
  const url = URL.parse(HAS_SCHEME.test(text) ? text : `http://${text}`);
  if (!url?.host || !PROXY_SCHEMES.has(url.protocol)) return undefined;
  const login = url.username && `${url.username}${url.password && `:${url.password}`}@`;
  return `${url.protocol}//${login}${url.host}`;
}

export function splitBypassList(text = ""): string[] {
  return text.split(/[\s,;]+/).filter((entry) => entry !== "");
}

export function bypassed(hostname: string, list: readonly string[]): boolean {
  const host = withoutBrackets(hostname.toLowerCase());
  return list.some((entry) => covers(entry.trim().toLowerCase(), host));
}

export function proxyFromEnv(env: Environment, hostname: string): string | undefined {
  const firstOf = (names: string[]) => names.map((name) => env[name]).find(Boolean);
  if (bypassed(hostname, splitBypassList(firstOf(BYPASS_VARIABLES)))) return undefined;
  return normalizeProxyUrl(firstOf(ADDRESS_VARIABLES));
}

/** What a child program needs to take the same way out. */
export function pickProxyEnv(env: Environment): Record<string, string> {
  const pairs = [...ADDRESS_VARIABLES, ...BYPASS_VARIABLES].flatMap((name) => (env[name] ? [[name, env[name]]] : []));
  return Object.fromEntries(pairs) as Record<string, string>;
}

export function withoutBrackets(host: string): string {
  return host.replace(/^\[|\]$/g, "");
}

function covers(entry: string, host: string): boolean {
  if (entry === "") return false;
  if (entry === "<local>") return !host.includes(".");
  // Drops a port and the brackets of an IPv6 address: "[::1]:80" gives "::1", "a.com:80" gives
  // "a.com". A bare "::1" fits neither pattern and stays whole.
  const name = /^\[(.+)\](?::\d+)?$/.exec(entry)?.[1] ?? /^([^:]+):\d+$/.exec(entry)?.[1] ?? entry;
  if (name.includes("*")) {
    const pieces = name.split(/\*+/).map((piece) => RegExp.escape(piece));
    return new RegExp(`^${pieces.join(".*")}$`).test(host);
  }
  const domain = name.replace(/^\./, "");
  // The dot in front keeps "notexample.com" from matching "example.com".
  return host === domain || host.endsWith(`.${domain}`);
}
