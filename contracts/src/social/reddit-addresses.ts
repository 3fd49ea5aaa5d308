import { textOf } from "../text/lenient.ts";
import { hostAllowed, webAddressOf } from "../web/hosts.ts";

const REDDIT_ORIGIN = "https://www.reddit.com";
const REDDIT_HOSTS = ["*.reddit.com"];
const COMMENTS_PATH = /^((?:\/(?:r|u|user)\/[\w-]+)?\/comments\/[a-z0-9]+)(?:\/([^/]+))?(?:\/([^/]+))?(?:\/|$)/i;
/** What Reddit writes in place of a title slug. */
const NO_SLUG = /^(?:_|comment)$/i;

export interface RedditCommentsAddress {
  origin: string;
  /** The post's path, up to and with its id. */
  base: string;
  /** The segment after the id: normally the title slug. */
  seg2?: string;
  /** The one after that: a comment's id. */
  seg3?: string;
}

/** Takes apart the address, or the bare path, of a post or of a comment under it. */
export function parseRedditCommentsUrl(address?: string): RedditCommentsAddress | undefined {
  const url = webAddressOf(address);
  if (url && !hostAllowed(url.hostname, REDDIT_HOSTS)) return undefined;
  const [, base, seg2, seg3] = COMMENTS_PATH.exec(pathOf(address).replace(/\.json$/i, "")) ?? [];
  if (base === undefined) return undefined;
  return {
    origin: url?.origin ?? REDDIT_ORIGIN,
    base,
    ...(isSegment(seg2) && { seg2 }),
    ...(isSegment(seg3) && { seg3 }),
  };
}

/** The address of the post itself, also from that of one of its comments. */
export function redditPostUrlOf(address?: string): string | undefined {
  const parts = parseRedditCommentsUrl(address);
  if (!parts) return undefined;
  const { origin, base, seg2 } = parts;
  return seg2 === undefined || NO_SLUG.test(seg2) ? `${origin}${base}/` : `${origin}${base}/${seg2}/`;
}

/** The path of something in a subreddit, as Reddit writes a permalink: "/r/…/". */
export function sitePath(address?: string): string | undefined {
  const path = pathOf(address);
  if (!path.startsWith("/r/")) return undefined;
  return path.endsWith("/") ? path : `${path}/`;
}

/** What is no web address is taken for a path: the callers' patterns refuse it unless it begins like one. */
function pathOf(address: unknown): string {
  const [path = ""] = (webAddressOf(address)?.pathname ?? textOf(address).trim()).split(/[?#]/, 1);
  return path;
}

function isSegment(segment: string | undefined): boolean {
  return segment !== undefined && segment.toLowerCase() !== ".json";
}
