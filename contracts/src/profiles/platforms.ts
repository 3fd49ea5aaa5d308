/**
 * Reduces a profile's address or a bare handle to one canonical location on five platforms, so
 * that different spellings of an account compare equal. Each entry of RULES offers two ways in:
 * `path` reads the decoded segments and query of a URL, while `ofHandle` takes a handle without
 * its at sign. Both lead to the same shape checks, and undefined passes up through every step as
 * "no profile". `path` yields only the path, whereas `ofHandle` already includes the scheme and
 * host.
 */
export interface PlatformRule {
  /** Every host name under which the platform's pages appear. */
  hosts: readonly string[];
  /** The one that canonical URLs use. */
  host: string;
  /** The canonical path of the profile that a URL belongs to; nothing for any other page. */
  path(segments: readonly string[], query: URLSearchParams): string | undefined;
  /** The canonical URL of a bare handle; nothing when the platform has no such handles. */
  ofHandle(handle: string): string | undefined;
}

/**
 * Platform is derived from this list, so a name added here makes the compiler demand an entry in
 * RULES.
 */
export const PLATFORMS = ["youtube", "instagram", "tiktok", "facebook", "x"] as const;

export type Platform = (typeof PLATFORMS)[number];

// Where a profile is the first segment of the path, these are the platform's own pages and nobody's handle.
const INSTAGRAM_PAGES = pages(
  "p s reel reels tv stories explore accounts direct about legal developer share challenge",
);
/**
 * "people", "pages", "p" and "pg" are read by facebookPath before this set is asked; listing them
 * keeps them from passing as bare handles.
 */
const FACEBOOK_PAGES = pages(
  "watch groups events marketplace gaming share sharer reel reels stories photo photos videos hashtag search login help",
  "settings messages notifications friends ads business policies privacy dialog plugins people pages p",
  "pg me media notes public permalink story live fundraisers donate",
);
const X_PAGES = pages(
  "home explore search i intent share hashtag messages notifications settings compose login signup tos privacy",
  "communities account jobs",
);

/** Search engines list a page under the subdomain of the reader's language. */
const FACEBOOK_SUBDOMAINS = "m web mbasic zh-cn zh-tw zh-hk en-gb de-de fr-fr es-es es-la it-it pt-br ja-jp".split(" ");

const YOUTUBE_CHANNEL_ID = /^UC[\w-]{22}$/;
const YOUTUBE_NAME = /^[\p{L}\p{M}\p{N}_][\p{L}\p{M}\p{N}_.·-]{0,99}$/u;
/**
 * The lookahead refuses names made of dots alone: "." and ".." would be resolved as path steps in
 * a URL.
 */
const DOTTED_HANDLE = /^(?!\.+$)[\w.]{1,30}$/;
const FACEBOOK_ID = /^\d{5,20}$/;
/**
 * Script names such as "home.php" fit the allowed characters, hence the lookahead.
 */
const FACEBOOK_NAME = /^(?!.*\.php$)[a-z\d][a-z\d.-]{0,99}$/i;

export const RULES: Readonly<Record<Platform, PlatformRule>> = {
  youtube: rule("www.youtube.com", ["youtube.com", "m.youtube.com", "music.youtube.com"], youtubeHandle, youtubePath),
  instagram: rule(
    "www.instagram.com",
    ["instagram.com", "m.instagram.com", "instagr.am", "www.instagr.am"],
    instagramHandle,
    ([first = "", second = ""]) => instagramHandle(first === "_u" ? second : first),
  ),
  tiktok: rule("www.tiktok.com", ["tiktok.com", "m.tiktok.com"], tiktokHandle, ([first = ""]) =>
    first.startsWith("@") ? tiktokHandle(first.slice(1)) : undefined,
  ),
  facebook: rule(
    "www.facebook.com",
    ["facebook.com", "fb.com", "www.fb.com", ...FACEBOOK_SUBDOMAINS.map((name) => `${name}.facebook.com`)],
    facebookHandle,
    facebookPath,
  ),
  x: rule(
    "x.com",
    ["www.x.com", "mobile.x.com", "twitter.com", "www.twitter.com", "mobile.twitter.com"],
    xHandle,
    ([first = ""], query) => xHandle(first === "intent" ? (query.get("screen_name") ?? "") : first.replace(/^@/, "")),
  ),
};

function rule(
  host: string,
  otherHosts: string[],
  pathOfHandle: (handle: string) => string | undefined,
  path: PlatformRule["path"],
): PlatformRule {
  // An empty handle fails every shape, so a missing one gives undefined and not the platform's
  // front page.
  const ofHandle = (handle: string) => {
    const profile = pathOfHandle(handle);
    return profile && `https://${host}${profile}`;
  };
  return { host, hosts: [host, ...otherHosts], path, ofHandle };
}

/** Channel ids are the only names here whose letter case matters. */
function youtubeHandle(handle: string): string | undefined {
  // The id is tested first because it also fits YOUTUBE_NAME, which would lower its case and so
  // break it.
  return YOUTUBE_CHANNEL_ID.test(handle) ? `/channel/${handle}` : youtubeNamed("/@", handle);
}

function youtubePath([first = "", second = ""]: readonly string[]): string | undefined {
  if (first.startsWith("@")) return youtubeNamed("/@", first.slice(1));
  if (first === "channel") return YOUTUBE_CHANNEL_ID.test(second) ? `/channel/${second}` : undefined;
  return first === "c" || first === "user" ? youtubeNamed(`/${first}/`, second) : undefined;
}

function youtubeNamed(prefix: string, name: string): string | undefined {
  return YOUTUBE_NAME.test(name) ? prefix + encodeURIComponent(name.toLowerCase()) : undefined;
}

function instagramHandle(handle: string): string | undefined {
  return topLevel(handle, DOTTED_HANDLE, INSTAGRAM_PAGES);
}

function tiktokHandle(handle: string): string | undefined {
  return DOTTED_HANDLE.test(handle) ? `/@${handle.toLowerCase()}` : undefined;
}

/**
 * Five to twenty digits are an id, so "100012345" gives "/profile.php?id=100012345"; "1234" is too
 * short and is tried as a name.
 */
function facebookHandle(handle: string): string | undefined {
  return FACEBOOK_ID.test(handle) ? `/profile.php?id=${handle}` : topLevel(handle, FACEBOOK_NAME, FACEBOOK_PAGES);
}

/**
 * Where a path carries a title beside the id, only the id counts: "/people/Anna-Lee/100012345" and
 * "/p/Anna-Lee-100012345" both give "/profile.php?id=100012345". ofId refuses anything but digits
 * there, so a title is never taken for a handle.
 */
function facebookPath([first = "", ...rest]: readonly string[], query: URLSearchParams): string | undefined {
  const ofId = (id = "") => (FACEBOOK_ID.test(id) ? facebookHandle(id) : undefined);
  if (first === "profile.php") return ofId(query.get("id") ?? "");
  if (first === "pg") return facebookHandle(rest[0] ?? "");
  if (first === "people" || first === "pages") return ofId(rest[1]);
  return first === "p" ? ofId(rest[0]?.split("-").at(-1)) : facebookHandle(first);
}

function xHandle(handle: string): string | undefined {
  return topLevel(handle, /^\w{1,15}$/, X_PAGES);
}

/**
 * Lowering the case comes before the lookup because the page sets are in lower case: "Explore" is
 * refused like "explore".
 */
function topLevel(handle: string, shape: RegExp, ownPages: Set<string>): string | undefined {
  const name = handle.toLowerCase();
  return shape.test(name) && !ownPages.has(name) ? `/${name}` : undefined;
}

function pages(...lines: string[]): Set<string> {
  return new Set(lines.flatMap((line) => line.split(" ")));
}
