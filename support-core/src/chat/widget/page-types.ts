/*
 * Tells what kind of page a visitor is on. A declared type comes first, then the name of the
 * theme's template, then the path of the address, and "other" is the answer when none of them
 * helps. The path arrives in lower case and without its language prefix, so the patterns need no
 * case flag and can be anchored at the start.
 */
import { pathnameOf } from "./page-address.ts";

/** The kinds of page that the widget knows. */
export const PAGE_TYPES = [
  "home",
  "product",
  "collection",
  "cart",
  "checkout",
  "search",
  "order",
  "account",
  "policy",
  "help",
  "blog",
  "other",
] as const;

export type PageType = (typeof PAGE_TYPES)[number];

/** How the pages of a shop are told apart: by the name of their theme's template, else by their path. */
export const GOODS_PAGE_CONTEXT: {
  templateMap: Readonly<Record<string, PageType>>;
  /** In order: the first one that matches counts. */
  pathRules: readonly (readonly [RegExp, PageType])[];
} = {
  templateMap: {
    index: "home",
    product: "product",
    collection: "collection",
    "list-collections": "collection",
    cart: "cart",
    search: "search",
    blog: "blog",
    article: "blog",
    policy: "policy",
    "page.contact": "help",
    "page.faq": "help",
    "customers/account": "account",
    "customers/login": "account",
    "customers/register": "account",
    "customers/addresses": "account",
    "customers/order": "order",
  },
  pathRules: [
    [/\/(?:products?|item|goods|dp)\/[^/]/, "product"],
    [/^\/(?:cart|basket|bag)(?:\/|$)/, "cart"],
    [/^\/(?:checkouts?|payment)(?:\/|$)/, "checkout"],
    [/^\/(?:account\/orders?|orders?|track(?:ing)?|order-status)(?:\/|$)/, "order"],
    [/^\/(?:account|login|register|my-account)(?:\/|$)/, "account"],
    [/^\/search(?:\/|$)/, "search"],
    [/^\/policies\/|(?:refund|return|returns|shipping|privacy|warranty)-?policy|terms-(?:of|and)/, "policy"],
    [/(?:^|[/-])(?:faqs?|help|support|contact(?:-us)?|hc)(?:[/-]|$)/, "help"],
    [/^\/(?:collections?|categor(?:y|ies)|product-category|products|shop|store)(?:\/|$)/, "collection"],
    [/^\/(?:blogs?|news|articles?)(?:\/|$)/, "blog"],
  ],
};

export function isPageType(value: unknown): value is PageType {
  return PAGE_TYPES.some((type) => type === value);
}

export function inferPageType({
  declared,
  template,
  url,
}: {
  declared?: unknown;
  template?: unknown;
  url?: unknown;
}): PageType {
  // A declared "other" is a known type too, and ends the search before template and address are
  // looked at.
  if (isPageType(declared)) return declared;
  const { templateMap, pathRules } = GOODS_PAGE_CONTEXT;
  const name = typeof template === "string" ? template.trim().toLowerCase() : "";
  // The whole name has to match, so "product.gift" isn't found and the path decides. Object.hasOwn
  // keeps out inherited keys: "constructor" would otherwise yield a function.
  const ofTemplate = Object.hasOwn(templateMap, name) ? templateMap[name] : undefined;
  if (ofTemplate) return ofTemplate;
  const path = pathnameOf(url);
  if (path === null) return "other";
  // The root of one language counts as well, because pathnameOf turns "/en" into "/".
  if (path === "/") return "home";
  // Order matters here: "/collections/all/products/mug" fits the product rule and the collection
  // rule, and the product rule stands first. "/products" alone has nothing after it, misses the
  // product rule and becomes a collection.
  return pathRules.find(([pattern]) => pattern.test(path))?.[1] ?? "other";
}
