/*
 * Sorts an order into one channel by its landing page and its referrer. Tags on the landing page
 * are tried first, then the referrer's host against a list of patterns in a fixed order. A landing
 * page with neither tags that decide nor a referrer is a direct visit, and an order with no
 * landing page or referrer has no channel at all.
 */
import type { DeckOrder } from "../blocks/query-context.ts";

export const ORDER_CHANNEL_LABELS = {
  paid: "付费广告",
  email: "邮件",
  ai: "AI 助手",
  search: "自然搜索",
  social: "社交媒体",
  other: "其他网站",
  direct: "直接访问",
} as const;

/**
 * Taken from the labels, so a new channel starts with its label there.
 */
export type OrderChannel = keyof typeof ORDER_CHANNEL_LABELS;

type Arrival = Pick<DeckOrder, "landing_site" | "referring_site">;

/**
 * The medium has to equal one of these, while a mail source need only contain its word:
 * "klaviyo_flow" is mail, but "cpc_brand" isn't paid.
 */
const PAID_MEDIA = ["cpc", "ppc", "paid", "paid_social"];
const MAIL_SOURCES = ["email", "newsletter", "klaviyo"];

/** Each with its subdomains. */
const AI_HOSTS = [
  "chatgpt.com",
  "chat.openai.com",
  "perplexity.ai",
  "claude.ai",
  "gemini.google.com",
  "copilot.microsoft.com",
  "grok.com",
  "meta.ai",
  "kimi.com",
  "doubao.com",
];

// Whole labels anywhere in the host name: "google" finds google.co.uk, and "t.co" doesn't find target.com.
const MAIL_HOSTS = ["mail", "webmail", "outlook", "com.google.android.gm"];
const SEARCH_HOSTS = ["google", "bing", "yahoo", "duckduckgo", "ecosia", "yandex", "baidu", "naver", "search.brave"];
const SOCIAL_HOSTS = [
  "facebook",
  "instagram",
  "threads",
  "tiktok",
  "youtube",
  "youtu.be",
  "pinterest",
  "reddit",
  "linkedin",
  "lnkd.in",
  "snapchat",
  "twitter",
  "x.com",
  "t.co",
  "discord",
  "t.me",
  "whatsapp",
];

/**
 * The first match wins, so the order matters: gemini.google.com and mail.google.com both contain
 * the label "google" and would be "search" if that came first.
 */
const HOST_PATTERNS: readonly [OrderChannel, RegExp][] = [
  ["ai", hostPattern(AI_HOSTS, "$")],
  ["email", hostPattern(MAIL_HOSTS)],
  ["search", hostPattern(SEARCH_HOSTS)],
  ["social", hostPattern(SOCIAL_HOSTS)],
];

/**
 * By default a name may be followed by more labels; "$" ties it to the end of the host. The dots
 * are escaped because a bare one matches any character, and "t.me" would then find time.com.
 */
function hostPattern(hosts: readonly string[], end = "(?:\\.|$)"): RegExp {
  return new RegExp(`(?:^|\\.)(?:${hosts.join("|").replaceAll(".", "\\.")})${end}`);
}

/** Where the buyer came from. The tags of the link go first: a paid click on a search engine is "paid". */
export function orderChannel({ landing_site, referring_site }: Arrival): OrderChannel | undefined {
  // Undefined means only that the tags decide nothing, as with an unknown medium. The referrer is
  // then still asked.
  const tagged = landing_site ? channelOfTags(landing_site) : undefined;
  if (tagged !== undefined) return tagged;
  if (referring_site) return channelOfHost(hostOf(referring_site));
  return landing_site ? "direct" : undefined;
}

/** Shops give the landing page as a whole address or as a path. */
function channelOfTags(landing: string): OrderChannel | undefined {
  // Takes what stands between the first "?" and a "#", so "/sale?utm_medium=cpc#top" gives
  // "utm_medium=cpc". This works on a bare path, which URL.parse would refuse without a base.
  const query = /^[^?#]*\?([^#]+)/.exec(landing)?.[1];
  if (query === undefined) return undefined;
  const tags = new URLSearchParams(query);
  const medium = tags.get("utm_medium")?.toLowerCase() ?? "";
  // Paid is tested before mail, so a link with a click id is "paid" even if its source is a
  // newsletter.
  if (tags.has("gclid") || tags.has("fbclid") || PAID_MEDIA.includes(medium)) return "paid";
  const source = tags.get("utm_source")?.toLowerCase() ?? "";
  return medium === "email" || MAIL_SOURCES.some((word) => source.includes(word)) ? "email" : undefined;
}

function hostOf(referrer: string): string {
  // A referrer without a scheme gets one, as it can't be parsed alone. One that still can't be
  // read gives an empty host, which matches no pattern and ends up as "other".
  return URL.parse(referrer.includes("://") ? referrer : `https://${referrer}`)?.hostname ?? "";
}

function channelOfHost(host: string): OrderChannel {
  return HOST_PATTERNS.find(([, pattern]) => pattern.test(host))?.[0] ?? "other";
}
