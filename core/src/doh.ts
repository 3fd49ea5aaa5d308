import { isIP } from "node:net";

/** Public resolvers that answer in JSON, in the order in which they are asked. */
export const DOH_ENDPOINTS = [
  "https://dns.alidns.com/resolve",
  "https://cloudflare-dns.com/dns-query",
  "https://dns.google/resolve",
] as const;

const REQUEST_TIMEOUT_MS = 3_000;
const CACHE_LIFETIME_MS = 5 * 60_000;
const MOST_CACHED_HOSTS = 1_000;
const ADDRESS_RECORDS = [1, 28];

const cache = new Map<string, { addresses: string[]; atMs: number }>();

export function clearDohCache(): void {
  cache.clear();
}

/** The addresses of a host as the outside world sees them; nothing when no resolver gives any. */
export async function dohLookup(host: string, fetch = globalThis.fetch, now = Date.now): Promise<string[] | undefined> {
  const name = host.toLowerCase();
  const cached = cache.get(name);
  if (cached && now() - cached.atMs < CACHE_LIFETIME_MS) return cached.addresses;
  for (const endpoint of DOH_ENDPOINTS) {
    const addresses = [...(await ask(endpoint, name, "A", fetch)), ...(await ask(endpoint, name, "AAAA", fetch))];
    if (addresses.length === 0) continue;
    remember(name, { addresses, atMs: now() });
    return addresses;
  }
  return undefined;
}

export function dohAnswerAddresses(json: unknown): string[] {
  const records = (json as { Answer?: unknown } | null)?.Answer;
  if (!Array.isArray(records)) return [];
  return (records as ({ type?: unknown; data?: unknown } | null)[]).flatMap((record) => {
    const isAddress = ADDRESS_RECORDS.includes(Number(record?.type));
    return isAddress && typeof record?.data === "string" && isIP(record.data) !== 0 ? [record.data] : [];
  });
}

async function ask(endpoint: string, name: string, type: string, fetch: typeof globalThis.fetch): Promise<string[]> {
  try {
    const response = await fetch(`${endpoint}?name=${encodeURIComponent(name)}&type=${type}`, {
      headers: { accept: "application/dns-json" },
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    });
    return response.ok ? dohAnswerAddresses(await response.json()) : [];
  } catch {
    // The next resolver is asked.
    return [];
  }
}

function remember(name: string, entry: { addresses: string[]; atMs: number }): void {
  cache.delete(name);
  const [oldest] = cache.keys();
  if (oldest !== undefined && cache.size >= MOST_CACHED_HOSTS) cache.delete(oldest);
  cache.set(name, entry);
}
