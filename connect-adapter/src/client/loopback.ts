const LOOPBACK_HOSTS: ReadonlySet<string> = new Set(["127.0.0.1", "localhost", "[::1]"]);

/** The origin of an address that only this computer reaches. Nothing for any other, and for one with a login in it. */
export function loopbackOrigin(address: string): string | undefined {
  const url = URL.parse(address);
  if (url?.protocol !== "http:" || url.username !== "" || url.password !== "") return undefined;
  return LOOPBACK_HOSTS.has(url.hostname) ? url.origin : undefined;
}
