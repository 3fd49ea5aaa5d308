/*
 * Serves the help texts: a catalog without bodies, a keyword search, a single article and a
 * refresh from the website. Language and kind come from the query, are checked against fixed
 * lists, and get their defaults here before the port is called. Members may read, and only the
 * owners' route kind reaches the refresh.
 */
import type { Actor } from "@plenvaro/contracts";
import type { HelpIndexItem } from "@plenvaro/contracts/content";
import { queryChoice, queryText } from "../../gateway/query-values.ts";
import type { Route, RouteContext } from "../../gateway/route.ts";
import { orgRouteKinds } from "../org/org-requests.ts";

/**
 * The one source for the HelpKind type, the accepted query values and the text that describes
 * them. A kind added here appears in all three.
 */
export const HELP_KINDS = ["guide", "note", "changelog"] as const;
const LANGUAGES = ["zh", "en"] as const;

export type HelpKind = (typeof HELP_KINDS)[number];
export type HelpLanguage = (typeof LANGUAGES)[number];

/**
 * `url` is taken out of the index item and declared again as optional, because an interface can't
 * loosen a required property it extends.
 */
export interface HelpDoc extends Omit<HelpIndexItem, "md" | "hash" | "url"> {
  /** Its page on the website, where it has one. */
  url?: string;
  positions: string[];
  roles: string[];
  source: "online" | "bundled";
  /** It describes a newer version than the one that runs. */
  needs_newer_app: boolean;
  /** The website has a later text, which needs a newer version. */
  newer_online: boolean;
  markdown?: string;
}

/**
 * Items leave out `markdown`, so the list stays small; a client fetches an article by slug to get
 * its text.
 */
export interface HelpCatalog {
  lang: HelpLanguage;
  app_version: string;
  items: Omit<HelpDoc, "markdown">[];
  fetched_at?: string;
  release?: string;
}

export interface HelpHit extends Pick<HelpDoc, "kind" | "slug" | "title" | "url" | "needs_newer_app"> {
  heading: string;
  excerpt: string;
}

export interface HelpSearch {
  query: string;
  results: HelpHit[];
  /** Tells a model how to answer. */
  message: string;
}

export type HelpRefresh = { status: "ok" | "off" } | { status: "failed"; reason: string };

export interface HelpPort {
  catalog(lang: HelpLanguage): HelpCatalog;
  article(slug: string, lang: HelpLanguage, kind: HelpKind): Promise<HelpDoc>;
  /**
   * Takes no language, and without a `kind` it covers them all.
   */
  search(query: string, kind?: HelpKind): HelpSearch;
  refresh(): Promise<HelpRefresh>;
}

const lang = "zh / en，默认 zh";
/**
 * Without a `lang` in the query the answer is "zh".
 */
const langIn = (context: RouteContext): HelpLanguage => queryChoice(context, "lang", LANGUAGES) ?? "zh";
/**
 * Stays undefined when absent, since its callers differ: the search passes that on to mean every
 * kind, and the article route turns it into "guide". A default placed here would narrow each
 * search.
 */
const kindIn = (context: RouteContext): HelpKind | undefined => queryChoice(context, "kind", HELP_KINDS);

export function helpRoutes(portOf: (actor: Actor) => Promise<HelpPort>): Route[] {
  const { forMembers, forOwners } = orgRouteKinds(portOf, "help");
  return [
    forMembers(
      {
        method: "get",
        path: "/v1/help",
        operationId: "listHelp",
        summary: "教程、笔记和更新日志的目录",
        query: { lang },
        returns:
          "{ lang, app_version, items: [{ kind, slug, title, description, url?, source, needs_newer_app }], fetched_at?, release? }",
      },
      ({ port, context }) => port.catalog(langIn(context)),
    ),
    forMembers(
      {
        method: "get",
        path: "/v1/help/search",
        operationId: "searchHelp",
        summary: "在帮助里查",
        query: { q: "几个关键词", kind: `${HELP_KINDS.join(" / ")}，默认都查` },
        returns: "{ query, results: [{ kind, slug, title, url?, heading, excerpt, needs_newer_app }] }",
      },
      ({ port, context }) => {
        // `message` is meant for a model, so only the other two fields go to the client. A missing
        // `q` becomes an empty string and still reaches the port.
        const { query, results } = port.search(queryText(context, "q") ?? "", kindIn(context));
        return { query, results };
      },
    ),
    forMembers(
      {
        method: "get",
        path: "/v1/help/articles/:slug",
        operationId: "getHelpArticle",
        summary: "一篇帮助的全文",
        query: { lang, kind: `${HELP_KINDS.join(" / ")}，默认 guide` },
        returns: "{ kind, slug, title, url?, source, needs_newer_app, newer_online, markdown }",
      },
      ({ port, path, context }) => port.article(path("slug"), langIn(context), kindIn(context) ?? "guide"),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/help/refresh",
        operationId: "refreshHelp",
        summary: "现在就从官网更新帮助",
        returns: "{ status: ok / off / failed, reason? }",
      },
      ({ port }) => port.refresh(),
    ),
  ];
}
