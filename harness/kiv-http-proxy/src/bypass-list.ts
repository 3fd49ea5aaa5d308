const LOOPBACK_ENTRIES = ["localhost", "127.0.0.1", "::1"];

/** The list with this machine added. */
export function withLoopback(noProxy = ""): string {
  const entries = entriesOf(noProxy);
  if (entries.includes("*")) return "*";
  const known = new Set(entries.map((entry) => entry.toLowerCase()));
  return [...entries, ...LOOPBACK_ENTRIES.filter((entry) => !known.has(entry))].join(",");
}

/** Whether the list sends a URL past the proxy. A name also stands for every name below it. */
export function bypassesProxy(noProxy: string, url: URL): boolean {
  const host = plainHost(url.hostname);
  const port = url.port || (url.protocol === "https:" ? "443" : "80");
  return entriesOf(noProxy.toLowerCase()).some((entry) => {
    if (entry === "*") return true;
    const wanted = splitHostPort(entry);
    if (wanted.port !== undefined && wanted.port !== port) return false;
    const name = wanted.host.replace(/^\*?\./, "").replace(/\.$/, "");
    return name !== "" && (host === name || host.endsWith(`.${name}`));
  });
}

/** Knows "[::1]:8080" from "::1", which is a host alone. */
function splitHostPort(entry: string): { readonly host: string; readonly port: string | undefined } {
  const parts = /^\[(?<host>.*?)\](?::(?<port>.*))?/.exec(entry) ?? /^(?<host>[^:]*):(?<port>[^:]*)$/.exec(entry);
  const { host = entry, port } = parts?.groups ?? {};
  return { host, port };
}

/** Whether a host is this machine, under any of its names and addresses. */
export function isLoopbackHost(hostname: string): boolean {
  const host = plainHost(hostname);
  if (host === "localhost" || host.endsWith(".localhost")) return true;
  if (["::1", "::", "0.0.0.0"].includes(host)) return true;
  const mapped = /^::ffff:([0-9a-f]{1,4}):[0-9a-f]{1,4}$/.exec(host)?.[1];
  if (mapped !== undefined) return parseInt(mapped, 16) >> 8 === 127;
  return /^127(?:\.\d{1,3}){3}$/.test(host.replace(/^::ffff:/, ""));
}

function plainHost(hostname: string): string {
  return hostname.replace(/^\[/, "").replace(/\]$/, "").replace(/\.$/, "").toLowerCase();
}

function entriesOf(list: string): string[] {
  return list.split(/[,\s]+/).filter((entry) => entry !== "");
}
