import { normalizeSiteUrl, planSitePages, sameSiteLinks, sitemapLocs } from "@plenvaro/support-core/learning";

export interface SiteReader<Page extends SitePage> {
  page(url: string): Promise<Page>;
  /** The text of a sitemap. */
  sitemap?(url: string): Promise<string>;
}

export interface SitePage {
  html?: string;
  /** Where redirects led. */
  url?: string;
}

export interface SitePlan<Page> {
  planned: string[];
  /** What reading each root gave, by its address. */
  entries: Map<string, Page>;
}

const MOST_NESTED_SITEMAPS = 3;

/** Which pages of the given sites to read. Each site gets its share of the budget, and one that can't be read none. */
export async function planSite<Page extends SitePage>(
  urls: readonly string[],
  read: SiteReader<Page>,
  maxPages: number,
): Promise<SitePlan<Page>> {
  const roots = new Set(urls.flatMap((url) => normalizeSiteUrl(url) ?? []));
  const share = Math.max(1, Math.floor(maxPages / roots.size));
  const entries = new Map<string, Page>();
  const planned = new Set<string>();
  for (const root of roots) {
    const entry = await read.page(root).catch(() => undefined);
    if (!entry) continue;
    entries.set(root, entry);
    // "shop.example" often leads to "www.shop.example", and all its links with it.
    const { html = "", url: base = root } = entry;
    const found = [...sameSiteLinks(html, base), ...(await pagesInSitemaps(base, read))];
    for (const page of planSitePages(base, found, share)) planned.add(page);
  }
  return { planned: [...planned].slice(0, maxPages), entries };
}

async function pagesInSitemaps(site: string, { sitemap }: Pick<SiteReader<SitePage>, "sitemap">): Promise<string[]> {
  if (!sitemap) return [];
  /** Many sites have none. */
  const listedIn = async (address: string) => sitemapLocs(await sitemap(address).catch(() => ""), site);
  const { pages, sitemaps } = await listedIn(new URL("/sitemap.xml", site).href);
  for (const nested of sitemaps.slice(0, MOST_NESTED_SITEMAPS)) pages.push(...(await listedIn(nested)).pages);
  return pages;
}
