import { textOf, textsOf } from "../text/lenient.ts";
import { hostAllowed, webAddressOf } from "../web/hosts.ts";

/** The platforms' own media hosts: whoever wrote a view can't read their logs. Subdomains count too. */
const TRUSTED_MEDIA_HOSTS = [
  "cdn.shopify.com",
  "media-amazon.com",
  "ssl-images-amazon.com",
  "i.redd.it",
  "v.redd.it",
  "preview.redd.it",
  "redditmedia.com",
  "ytimg.com",
  "yt3.ggpht.com",
  "cdninstagram.com",
  "tiktokcdn.com",
  "twimg.com",
];

const SOURCE_MAX = 2000;
const HOST_INPUT_MAX = 300;

/** "direct" media may be loaded at once; "gate" media only when a person asks for it. */
export function genuiMediaTrust(src: unknown, extraHosts: readonly string[] = []): "direct" | "gate" | undefined {
  if (typeof src !== "string" || src.length > SOURCE_MAX || /[\s"'<>\\]/.test(src)) return undefined;
  if (src.startsWith("/") && !src.startsWith("//")) return "direct";
  const host = hostOf(src);
  if (host === undefined) return undefined;
  const trusted = [...TRUSTED_MEDIA_HOSTS, ...textsOf(extraHosts)].map((domain) => `*.${domain}`);
  return hostAllowed(host, trusted) ? "direct" : "gate";
}

/** The bare host name in what a person typed as a site. */
export function normalizeGenuiHost(input: unknown): string | undefined {
  const typed = textOf(input).trim().toLowerCase();
  if (typed.length > HOST_INPUT_MAX) return undefined;
  const host = hostOf(typed.includes("://") ? typed : `https://${typed}`)?.replace(/^www\./, "");
  return host !== undefined && /^(?:[a-z0-9-]+\.)+[a-z]{2,}$/.test(host) ? host : undefined;
}

/** "//host/…" would take the scheme of whatever page shows it. */
export function withScheme(address: string): string {
  return address.startsWith("//") ? `https:${address}` : address;
}

/** Of an absolute web address. */
export function hostOf(address: string): string | undefined {
  const absolute = withScheme(address);
  return /^https?:\/\//i.test(absolute) ? webAddressOf(absolute)?.hostname : undefined;
}
