import { embeddedIpv4, ipv4Numbers, ipv6Hextets, mappedIpv4 } from "./ip-address.ts";

/** True for every address that isn't on the public internet, and for what is no address at all. */
export function isPrivateAddress(ip: string): boolean {
  const numbers = ipv4Numbers(ip);
  if (numbers) return isPrivateIpv4(numbers);
  const groups = ipv6Hextets(ip);
  if (!groups) return true;
  const inner = embeddedIpv4(groups);
  return inner ? isPrivateIpv4(inner) : isPrivateIpv6(groups);
}

/** True for the addresses that a local proxy invents for the names it routes. */
export function isFakeIpAddress(ip: string): boolean {
  const text = ip.trim();
  const groups = ipv6Hextets(text);
  const [a, b] = ipv4Numbers(text) ?? (groups && mappedIpv4(groups)) ?? [];
  return (a === 198 && (b === 18 || b === 19)) || (groups !== undefined && isFakeIpv6(groups));
}

export function allFakeIp(addresses: readonly string[]): boolean {
  return addresses.length > 0 && addresses.every(isFakeIpAddress);
}

function isPrivateIpv4([a = 0, b = 0]: readonly number[]): boolean {
  return (
    a === 0 ||
    a === 10 ||
    a === 127 ||
    (a === 100 && b >= 64 && b <= 127) ||
    (a === 169 && b === 254) ||
    (a === 172 && b >= 16 && b <= 31) ||
    (a === 192 && (b === 168 || b === 0)) ||
    (a === 198 && (b === 18 || b === 19)) ||
    a >= 224
  );
}

function isPrivateIpv6(groups: readonly number[]): boolean {
  const [first = 0] = groups;
  // No host has an address of its own there. Those that lead to a public IPv4 address were judged by that one.
  const isReserved = first < 0x100;
  const isUniqueLocal = (first & 0xfe00) === 0xfc00;
  const isLinkOrSiteLocal = (first & 0xff80) === 0xfe80;
  const isMulticast = (first & 0xff00) === 0xff00;
  return isReserved || isUniqueLocal || isLinkOrSiteLocal || isMulticast || isFakeIpv6(groups);
}

function isFakeIpv6([first, second, third]: readonly number[]): boolean {
  return first === 0x2001 && second === 2 && third === 0;
}
