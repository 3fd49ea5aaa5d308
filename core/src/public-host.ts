import { lookup as systemLookup } from "node:dns/promises";
import { dohLookup } from "./doh.ts";
import { ipv4Numbers, ipv6Hextets } from "./ip-address.ts";
import { allFakeIp, isFakeIpAddress, isPrivateAddress } from "./private-address.ts";

export const PRIVATE_HOST_NOTE = "这个地址在本机或内部网络里，不能访问。";
export const FAKE_IP_BLOCKED_NOTE = "本机的代理接管了这个域名，查不到它的真实地址，没法确认它在公网上，所以没有访问。";

export type PublicHostVerdict =
  | {
      ok: true;
      addresses: string[];
      /** The addresses are a local proxy's own: it routes by name, to a host that was found to be public. */
      fakeIp: boolean;
    }
  | { ok: false; kind: "blocked_host"; why: "local_name" | "private" | "fake_ip_unverified"; message: string }
  | { ok: false; kind: "unreachable"; why: "not_found"; message: string };

export interface RealAddressOptions {
  isPrivate?: (ip: string) => boolean;
  /** Asks the outside world for the addresses of a host. */
  realLookup?: (host: string) => Promise<readonly string[] | undefined>;
}

export interface PublicHostOptions extends RealAddressOptions {
  /** Every address of a name, as this machine sees it. */
  lookup?: (host: string) => Promise<readonly string[]>;
}

/** Whether a host is on the public internet. Whatever can't be told apart from an inner one is refused. */
export async function checkPublicHost(host: string, options: PublicHostOptions = {}): Promise<PublicHostVerdict> {
  const { isPrivate = isPrivateAddress, lookup = lookupAll } = options;
  const name = normalised(host);
  if (isLocalOrInternalHostname(name)) return blocked("local_name");
  const isAddress = isIpAddress(name);
  let addresses: string[];
  try {
    addresses = isAddress ? [name] : [...(await lookup(name))];
  } catch {
    return { ok: false, kind: "unreachable", why: "not_found", message: `找不到这个域名：${name}` };
  }
  if (addresses.length === 0) return blocked("private");
  if (!addresses.some(isPrivate)) return { ok: true, addresses, fakeIp: false };
  if (isAddress || !allFakeIp(addresses)) return blocked("private");
  const verdict = await fakeIpVerdict(name, options);
  if (verdict === "public") return { ok: true, addresses, fakeIp: true };
  return blocked(verdict === "private" ? "private" : "fake_ip_unverified");
}

/** Where a host really is that a local proxy has given an invented address. */
export async function fakeIpVerdict(
  host: string,
  { isPrivate = isPrivateAddress, realLookup = dohLookup }: RealAddressOptions = {},
): Promise<"public" | "private" | "unknown"> {
  // A lookup that fails has told nothing, like one without an answer.
  const addresses = (await realLookup(host).catch(() => undefined)) ?? [];
  if (addresses.length === 0 || allFakeIp(addresses)) return "unknown";
  return addresses.some((address) => isFakeIpAddress(address) || isPrivate(address)) ? "private" : "public";
}

/** True for names that mean something only inside a network. */
export function isLocalOrInternalHostname(host: string): boolean {
  const name = normalised(host);
  if (name === "" || name === "instance-data") return true;
  if (/(?:^|\.)(?:localhost|local|internal|home\.arpa|lan)$/.test(name)) return true;
  return !name.includes(".") && !isIpAddress(name);
}

function normalised(host: string): string {
  // Without the look-behind, a long run of dots in a link takes minutes.
  return host
    .replace(/^\[|\]$/g, "")
    .toLowerCase()
    .replace(/(?<!\.)\.+$/, "");
}

function isIpAddress(name: string): boolean {
  return ipv4Numbers(name) !== undefined || ipv6Hextets(name) !== undefined;
}

async function lookupAll(host: string): Promise<string[]> {
  return (await systemLookup(host, { all: true })).map(({ address }) => address);
}

function blocked(why: "local_name" | "private" | "fake_ip_unverified"): PublicHostVerdict {
  const message = why === "fake_ip_unverified" ? FAKE_IP_BLOCKED_NOTE : PRIVATE_HOST_NOTE;
  return { ok: false, kind: "blocked_host", why, message };
}
