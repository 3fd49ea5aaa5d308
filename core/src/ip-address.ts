/** The four numbers of a dotted IPv4 address. Other ways of writing one are read differently by different programs. */
export function ipv4Numbers(text: string): number[] | undefined {
  if (!/^(?:0|[1-9]\d{0,2})(?:\.(?:0|[1-9]\d{0,2})){3}$/.test(text)) return undefined;
  const numbers = text.split(".").map(Number);
  return numbers.every((number) => number <= 255) ? numbers : undefined;
}

/** The eight groups of an IPv6 address, which may stand in brackets and name a zone. */
export function ipv6Hextets(text: string): number[] | undefined {
  const address = text.replace(/^\[|\]$/g, "").replace(/%.*$/s, "");
  if (!address.includes(":")) return undefined;
  const tail = address.slice(address.lastIndexOf(":") + 1);
  if (tail.includes(".")) {
    const numbers = ipv4Numbers(tail);
    return numbers && ipv6Hextets(address.slice(0, -tail.length) + hextetsOf(numbers).map(toHex).join(":"));
  }
  const [before = "", after, ...more] = address.split("::");
  if (more.length > 0) return undefined;
  const head = groupsOf(before);
  const end = after === undefined ? [] : groupsOf(after);
  const missing = 8 - head.length - end.length;
  if (missing < 0 || (after === undefined && missing > 0)) return undefined;
  const groups = [...head, ...Array.from({ length: missing }, () => "0"), ...end];
  return groups.every((group) => /^[0-9a-f]{1,4}$/i.test(group))
    ? groups.map((group) => Number.parseInt(group, 16))
    : undefined;
}

/** The IPv4 address behind "::ffff:", in any spelling. */
export function mappedIpv4(groups: readonly number[]): number[] | undefined {
  return groups[0] === 0 && groups[5] === 0xffff ? embeddedIpv4(groups) : undefined;
}

/** The IPv4 address that an IPv6 address stands for, in any of the forms that lead to one. */
export function embeddedIpv4(groups: readonly number[]): number[] | undefined {
  const [first, second, third = 0, , , sixth, seventh = 0, eighth = 0] = groups;
  const startsEmpty = groups.slice(0, 5).every((group) => group === 0);
  const isMappedOrCompatible = startsEmpty && (sixth === 0 || sixth === 0xffff);
  const isTranslated = first === 0x64 && second === 0xff9b && groups.slice(2, 6).every((group) => group === 0);
  if (isMappedOrCompatible || isTranslated) return numbersOf(seventh, eighth);
  return first === 0x2002 ? numbersOf(second ?? 0, third) : undefined;
}

function groupsOf(text: string): string[] {
  return text === "" ? [] : text.split(":");
}

function hextetsOf([a = 0, b = 0, c = 0, d = 0]: readonly number[]): number[] {
  return [a * 256 + b, c * 256 + d];
}

function numbersOf(high: number, low: number): number[] {
  return [high >> 8, high & 255, low >> 8, low & 255];
}

function toHex(number: number): string {
  return number.toString(16);
}
