/*
 * Merges two sources of help into one list: the website's index with its cached texts, and the
 * guides that ship with the app. A refresh downloads texts first, then stores the index and drops
 * what it no longer lists. The catalogue, the playbooks and single articles are all built from
 * docs(), so the choice between an online and a shipped copy is made in one place. Texts are
 * looked up by the hash in the index, and one that is still missing is downloaded when its article
 * is opened.
 */
import type { HelpCatalog, HelpDoc, HelpKind, HelpLanguage, HelpRefresh } from "@plenvaro/api/routes/content/help";
import {
  type HelpIndexItem,
  helpNeedsNewerApp,
  parseHelpIndex,
  splitHelpFrontmatter,
} from "@plenvaro/contracts/content";
import type { Clock } from "@plenvaro/core";
import { messageOf } from "@quorvane-ai/kiv-error";
import type { Report } from "../../assembly/server.ts";
import { fetchAddress } from "../download.ts";
import { HelpCache } from "./help-cache.ts";
import { bundledGuide, type HelpFiles, shippedSlugs } from "./shipped.ts";

export interface HelpLibraryOptions {
  /** The public website. Without one the library is the shipped guides, and asks nobody. */
  site: string | undefined;
  bundled: HelpFiles;
  cacheDir: string;
  appVersion: string;
  clock: Clock;
  report: Report;
  onRefreshed(articles: number): void;
}

export type Playbook = HelpDoc & { url: string; markdown: string };

const INDEX_PATH = "/help-index.json";
const TIMEOUT_MS = 10_000;
const KIND_ORDER: readonly HelpKind[] = ["guide", "note", "changelog"];

/** Guides, notes and release notes about the product: from its website where that has them, else as they ship. */
export class HelpLibrary {
  readonly site: string | undefined;
  private readonly options: HelpLibraryOptions;
  private readonly cache: HelpCache;
  private refreshing: Promise<HelpRefresh> | undefined;

  constructor(options: HelpLibraryOptions) {
    this.options = options;
    this.site = options.site?.replace(/\/+$/, "");
    this.cache = new HelpCache(options.cacheDir);
    if (this.site !== undefined) this.cache.restore(this.site);
  }

  /** Fetches the index, and the texts ahead so that they can be searched. A failure leaves what is cached. */
  refresh(signal: AbortSignal): Promise<HelpRefresh> {
    // Callers that come during a run get the same promise, and the run obeys the first caller's
    // signal alone. The field is cleared however the run ends, so the next call starts a new one.
    return (this.refreshing ??= this.fetchAll(signal).finally(() => (this.refreshing = undefined)));
  }

  isOlderThan(ms: number): boolean {
    const { fetched_at } = this.cache;
    // A library that was never fetched is old. Reaching the age is enough: with one hour, a fetch
    // at 10:00 is old from 11:00 on.
    return fetched_at === undefined || Date.parse(this.options.clock.now()) - Date.parse(fetched_at) >= ms;
  }

  /** In the order of the catalogue. */
  docs(lang: HelpLanguage): HelpDoc[] {
    const items = this.itemsIn(lang);
    // Former slugs count too, or a guide that was renamed online would be listed a second time
    // under the slug it shipped with. Notes and release notes cover nothing, even if one shares
    // its slug with a guide.
    const covered = new Set(
      items.flatMap(({ kind, slug, aliases = [] }) => (kind === "guide" ? [slug, ...aliases] : [])),
    );
    const unlisted = shippedSlugs(this.options.bundled).filter((slug) => !covered.has(slug));
    return [
      ...items.map((item) => this.copyToShow(item, lang)),
      ...unlisted.flatMap((slug) => this.shipped(slug, lang) ?? []),
    ].sort(inCatalogOrder);
  }

  catalog(lang: HelpLanguage): HelpCatalog {
    const { fetched_at, index } = this.cache;
    const items = this.docs(lang).map(({ markdown: _markdown, ...entry }) => entry);
    return { lang, app_version: this.options.appVersion, items, fetched_at, release: index?.release };
  }

  /** By its slug or a former one. A text that is missing is downloaded now. */
  async article(slug: string, lang: HelpLanguage, kind: HelpKind, signal: AbortSignal): Promise<HelpDoc | undefined> {
    const docs = this.docs(lang).filter((doc) => doc.kind === kind);
    // A current slug goes before a former one, in case one article now uses a slug that another
    // has given up.
    const doc = docs.find((one) => one.slug === slug) ?? docs.find(({ aliases }) => aliases?.includes(slug));
    if (!doc || doc.markdown !== undefined) return doc;
    const item = this.itemsIn(lang).find((one) => one.kind === kind && one.slug === doc.slug);
    if (!item) return undefined;
    // A failed download is reported and not thrown, so whether it worked shows below by the text
    // being there.
    await this.download(item, signal);
    const downloaded = this.fromOnline(item);
    return downloaded.markdown === undefined ? undefined : downloaded;
  }

  /** Only verified texts, each with its page on the site. */
  playbooks(lang: HelpLanguage): Playbook[] {
    return this.docs(lang).flatMap(({ url, markdown, ...doc }) => {
      const isWanted = doc.kind === "note" && (doc.category === "playbook" || doc.category === "news");
      return isWanted && url !== undefined && markdown !== undefined ? { ...doc, url, markdown } : [];
    });
  }

  private async fetchAll(signal: AbortSignal): Promise<HelpRefresh> {
    const { site, cache, options } = this;
    if (site === undefined) return { status: "off" };
    try {
      const index = parseHelpIndex(JSON.parse(await this.get(site + INDEX_PATH, signal)), site);
      if (!index) throw new Error(`${site}${INDEX_PATH}：不是帮助目录`);
      // Texts that are cached already cost no request. One that can't be downloaded doesn't fail
      // the refresh, and article() tries it again later.
      for (const item of index.items) await this.download(item, signal);
      // Once aborted, download() returns quietly. Without this check a cancelled run would still
      // replace the index, with texts missing.
      signal.throwIfAborted();
      // Has to come before prune(), which keeps the texts of the index in the cache: with the old
      // index still there, it would delete those just downloaded.
      cache.putIndex(index, options.clock.now());
      cache.prune();
      options.onRefreshed(index.items.length);
      return { status: "ok" };
    } catch (error) {
      return { status: "failed", reason: messageOf(error) };
    }
  }

  private async download({ md, hash }: HelpIndexItem, signal: AbortSignal): Promise<void> {
    if (signal.aborted || this.cache.cachedText(hash) !== undefined) return;
    try {
      // A text whose digest differs from the hash is dropped by putText(), so it stays missing and
      // is asked for again next time.
      this.cache.putText(hash, await this.get(md, signal));
    } catch (error) {
      this.options.report("downloading a help article", error);
    }
  }

  private async get(address: string, signal: AbortSignal): Promise<string> {
    const headers = { "user-agent": `Plenvaro/${this.options.appVersion}` };
    // The ten seconds are for one request, not for the whole refresh.
    const deadline = AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]);
    return (await fetchAddress(address, { headers, signal: deadline })).toString();
  }

  private itemsIn(lang: HelpLanguage): HelpIndexItem[] {
    return this.cache.index?.items.filter((item) => item.lang === lang) ?? [];
  }

  private shipped(slug: string, lang: HelpLanguage): HelpDoc | undefined {
    return bundledGuide(this.options.bundled, slug, { lang, site: this.site, appVersion: this.options.appVersion });
  }

  private copyToShow(item: HelpIndexItem, lang: HelpLanguage): HelpDoc {
    const online = this.fromOnline(item);
    // Shipped copies are looked up for guides alone. The text of a note therefore comes from the
    // cache, which checks its hash, and playbooks() relies on that. Trying the aliases as well
    // finds the shipped copy of a guide that was renamed online.
    const slugs = item.kind === "guide" ? [item.slug, ...(item.aliases ?? [])] : [];
    const [shipped] = slugs.flatMap((slug) => this.shipped(slug, lang) ?? []);
    if (!shipped) return online;
    // The online text describes a newer app and the shipped one fits this app, so the shipped text
    // is shown, under the online slug and address. If both need a newer app, the online copy is
    // used.
    if (online.needs_newer_app && !shipped.needs_newer_app) {
      return {
        ...shipped,
        slug: item.slug,
        url: item.url,
        aliases: item.aliases ?? shipped.aliases,
        newer_online: true,
      };
    }
    // Until the online text is cached, the shipped one stands in for it. As the entry then has a
    // text, article() returns it without a download.
    return online.markdown === undefined ? { ...online, markdown: shipped.markdown, source: "bundled" } : online;
  }

  private fromOnline({ md: _md, hash, positions = [], roles = [], ...item }: HelpIndexItem): HelpDoc {
    // An undefined text means that the article is listed but not downloaded yet.
    const text = this.cache.cachedText(hash);
    return {
      ...item,
      positions,
      roles,
      source: "online",
      needs_newer_app: helpNeedsNewerApp(item.requires, this.options.appVersion),
      newer_online: false,
      markdown: text === undefined ? undefined : localizeHelpLinks(splitHelpFrontmatter(text).body, item.url),
    };
  }
}

/** A link from the site's root would lead nowhere once the article is shown outside the site. */
function localizeHelpLinks(markdown: string, page: string): string {
  // A target such as /docs/a gets the page's origin in front. One that starts with two slashes
  // names its own host and stays as it is.
  return markdown.replaceAll(/\]\(\/(?!\/)/g, `](${new URL(page).origin}/`);
}

/** Guides in their given order, then notes and release notes, the newest first. */
function inCatalogOrder(a: HelpDoc, b: HelpDoc): number {
  // Each later comparison counts only when those before it tie. A guide without an order goes
  // behind the numbered ones, an entry without a date behind the dated ones, and the slug settles
  // the rest.
  return (
    KIND_ORDER.indexOf(a.kind) - KIND_ORDER.indexOf(b.kind) ||
    (a.order ?? Number.MAX_SAFE_INTEGER) - (b.order ?? Number.MAX_SAFE_INTEGER) ||
    (b.date ?? "").localeCompare(a.date ?? "") ||
    a.slug.localeCompare(b.slug)
  );
}
