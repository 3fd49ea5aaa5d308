import { textOf, textsOf } from "../text/lenient.ts";

/** The address, when it is one of http or https. */
export function webAddressOf(address: unknown): URL | undefined {
  const url = URL.parse(textOf(address));
  return url?.protocol === "https:" || url?.protocol === "http:" ? url : undefined;
}

/** A host as hosts are compared: "Shop.Example." and "shop.example" are one machine. */
export function plainHost(host: string): string {
  return host.toLowerCase().replace(/\.$/, "");
}

/** A pattern is a host, or "*." and a domain, which admits that domain and all of its subdomains. */
export function hostAllowed(host: string, allowed?: readonly string[]): boolean {
  const name = plainHost(textOf(host));
  if (name === "") return false;
  return textsOf(allowed).some((written) => {
    const pattern = plainHost(written.trim());
    return pattern.startsWith("*.") ? `.${name}`.endsWith(pattern.slice(1)) : name === pattern;
  });
}

/** What a person calls the site of an address. */
export function siteLabelOf(address: string): string {
  return plainHost(webAddressOf(address)?.hostname ?? "").replace(/^www\./, "") || "这个网站";
}
