import { getDomain } from "tldts";

/** How many pages one entry's plan has, where nobody says. */
export const MAX_SITE_PAGES = 20;

const ANY_SCHEME = /^[a-z][a-z\d+.-]*:\/\//i;
const WEB_SCHEME = /^https?:\/\//i;

/** Parts of a path that lead to what customers ask about. */
const PRIORITY_PATH_HINTS = [
  ..."faq help support contact about guide manual article how-to size hc/ /pages/ /policies/".split(" "),
  ..."policy policies shipping delivery return refund exchange warranty terms privacy payment track".split(" "),
  ..."product collection spec pricing plans".split(" "),
];
const POLICY_PATH =
  /polic|shipping|delivery|returns?(?![a-z])|refund|exchange|warranty|guarantee|terms|privacy|payment|widerruf|versand|agb|livraison|retour|envio|devoluci|spedizion|(?<![a-z])resi(?![a-z])|troca|entrega/;
const HELP_PATH = /faq|help|support|\/hc\/|article|guide|manual|contact/;
const PRODUCT_PATH = /product|collection|item|goods|spec/;
const HELP_CENTRE = /^(?:help|support|faq|kb|docs|hc|helpcenter|help-center)\./;
const HELP_CENTRE_PATH = /^\/(?:hc|help-?cent(?:er|re)|support|kb|knowledge-?base)(?:\/|$)/;
const FILE = /\.(?:png|jpe?g|gif|webp|svg|pdf|zip|css|js|ico|xml|json)$/i;
const HREF = /\shref\s{0,3}=\s{0,3}(?:"([^"]{1,2000})"|'([^']{1,2000})')/gi;
const LOC = /<loc>\s{0,20}([^\s<]{1,2000})\s{0,20}<\/loc>/gi;
const SITEMAP = /\.xml(?:\.gz)?$/i;

/** Nothing for what is no web address. One without a scheme gets "https://". */
export function normalizeSiteUrl(written: string): string | undefined {
  const address = written.trim();
  if (address === "" || (ANY_SCHEME.test(address) && !WEB_SCHEME.test(address))) return undefined;
  const url = URL.parse(WEB_SCHEME.test(address) ? address : `https://${address}`);
  // "mailto:ann@shop.example" would be read as a sign-in to that shop.
  return url && !url.username ? withoutFragment(url) : undefined;
}

/** Whether two addresses are one owner's: "help.shop.example" belongs to "shop.example". */
export function isSameSite(one: string, other: string): boolean {
  const [site, rival] = [one, other].map((address) => {
    const host = URL.parse(address)?.hostname;
    return host && (getDomain(host) ?? host);
  });
  return site !== undefined && site === rival;
}

/** The pages of the same site that a page links to, and that may answer customers' questions. */
export function sameSiteLinks(html: string, base: string): string[] {
  const site = URL.parse(base);
  if (!site) return [];
  const links = html.matchAll(HREF).flatMap(([, double, single]) => {
    const href = withAmpersands(double ?? single ?? "");
    const url = href.startsWith("#") ? null : URL.parse(href, site);
    const isWanted = url?.origin === site.origin && !FILE.test(url.pathname) && isWorthReading(url, site);
    return isWanted ? [withoutFragment(url)] : [];
  });
  const found = new Set(links);
  found.delete(withoutFragment(site));
  return [...found];
}

/** What a sitemap lists of its own site: pages, and further sitemaps. */
export function sitemapLocs(xml: string, base: string): { pages: string[]; sitemaps: string[] } {
  const site = URL.parse(base);
  const [pages, sitemaps]: [string[], string[]] = [[], []];
  for (const [, address = ""] of site ? xml.matchAll(LOC) : []) {
    const url = URL.parse(withAmpersands(address));
    if (!site || url?.origin !== site.origin) continue;
    if (SITEMAP.test(url.pathname)) sitemaps.push(url.href);
    else if (isWorthReading(url, site)) pages.push(url.href);
  }
  return { pages, sitemaps };
}

/** The entry, then policies, help pages, others and last the products. */
export function planSitePages(entry: string, found: readonly string[], most = MAX_SITE_PAGES): string[] {
  const others = new Set(found);
  others.delete(entry);
  const ranked = [...others].map((url) => ({ url, rank: rankOf(url) })).sort((a, b) => a.rank - b.rank);
  return [entry, ...ranked.map(({ url }) => url)].slice(0, Math.max(1, most));
}

export function isPolicyPage(address: string): boolean {
  return POLICY_PATH.test(pathOf(address));
}

function rankOf(address: string): number {
  const path = pathOf(address);
  if (isPolicyPage(address)) return 0;
  if (HELP_PATH.test(path)) return 1;
  return PRODUCT_PATH.test(path) ? 3 : 2;
}

/** Every page of a help centre answers something. */
function isWorthReading({ pathname }: URL, site: URL): boolean {
  const path = pathname.toLowerCase();
  return isHelpCentre(site) || PRIORITY_PATH_HINTS.some((hint) => path.includes(hint));
}

function isHelpCentre({ hostname, pathname }: URL): boolean {
  return HELP_CENTRE.test(hostname) || HELP_CENTRE_PATH.test(pathname.toLowerCase());
}

function pathOf(address: string): string {
  return (URL.parse(address)?.pathname ?? address).toLowerCase();
}

function withoutFragment(url: URL): string {
  const whole = new URL(url);
  whole.hash = "";
  return whole.href;
}

function withAmpersands(address: string): string {
  return address.replaceAll("&amp;", "&");
}
