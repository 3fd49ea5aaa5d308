/*
 * Works out which social platform a mail comes from and reads post and comment ids from its links.
 * The sender's domain picks a rule, the links may then narrow the platform, and that platform
 * selects the patterns that postRefOfUrl applies to a link. The tables are constant, so calls
 * share no changing state.
 */
import { under } from "./authentication.ts";

/**
 * The keys define NoticePlatform, so a new one doesn't compile until POST_LINKS has its patterns.
 * RULES has no such check.
 */
const PLATFORM_NAMES = {
  instagram: "Instagram",
  threads: "Threads",
  facebook: "Facebook",
  facebook_group: "Facebook 群组",
  reddit: "Reddit",
  youtube: "YouTube",
  tiktok: "TikTok",
  x: "X",
  discord: "Discord",
} as const;

export type NoticePlatform = keyof typeof PLATFORM_NAMES;

export interface PlatformRule {
  platform: NoticePlatform;
  /** Those that it sends from. */
  domains: readonly string[];
}

/**
 * facebook_group has no entry because it is only reached from facebook, through the links.
 */
const RULES: readonly PlatformRule[] = [
  { platform: "instagram", domains: ["instagram.com"] },
  { platform: "threads", domains: ["threads.net", "threads.com"] },
  { platform: "facebook", domains: ["facebookmail.com", "facebook.com"] },
  { platform: "reddit", domains: ["redditmail.com", "reddit.com"] },
  { platform: "youtube", domains: ["youtube.com"] },
  { platform: "tiktok", domains: ["tiktok.com"] },
  { platform: "x", domains: ["x.com", "twitter.com"] },
  { platform: "discord", domains: ["discord.com", "discordapp.com"] },
];

export function socialNoticePlatformZh(platform: string): string {
  // An own-property check, so that a name such as "constructor" comes back as given and not as
  // something inherited.
  return Object.hasOwn(PLATFORM_NAMES, platform) ? PLATFORM_NAMES[platform as NoticePlatform] : platform;
}

/** Threads writes from Instagram's domain, and groups from Facebook's: only the links tell them apart. */
export function platformOfMail(
  domain: string,
  links: readonly string[],
): { rule: PlatformRule; base: string } | undefined {
  for (const rule of RULES) {
    const base = rule.domains.find((candidate) => under(domain, candidate));
    // The rule is copied so that the shared entry keeps its platform. base is the listed domain,
    // not the sender's: "mail.instagram.com" gives "instagram.com".
    if (base) return { rule: { ...rule, platform: refined(rule.platform, links) }, base };
  }
  return undefined;
}

function refined(platform: NoticePlatform, links: readonly string[]): NoticePlatform {
  if (platform === "instagram" && links.some((link) => /threads\.(?:net|com)\//i.test(link))) return "threads";
  if (platform === "facebook" && links.some((link) => /facebook\.com\/groups\//i.test(decodeLoose(link))))
    return "facebook_group";
  return platform;
}

/** Undoes the percent-encoding of ASCII, with which a click tracker wraps its target, and never fails. */
function decodeLoose(link: string): string {
  // Only %00 to %7F are replaced, in a single pass: "%2F" becomes "/", "%252F" becomes "%2F", and
  // "%E4" stays. decodeURIComponent would throw on a malformed escape.
  return link.replace(/%([0-7][\da-f])/gi, (_escape, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)));
}

export interface PostRef {
  post_ref: string;
  comment_ref?: string;
}

/**
 * The leading [/.] makes the host start at a label, so "notfacebook.com" doesn't match. The gap
 * before the post marker is capped at 300 characters, which bounds the work on long links.
 */
const FACEBOOK_LINK = {
  post: /[/.]facebook\.com\/.{0,300}?(?:\/posts\/|\/permalink\/|story_fbid=|post_id=|multi_permalinks=)(\w+)/,
  comment: /[?&]comment_id=(\d+)/,
};

/**
 * Group 1 of each pattern is the id. For reddit, "/r/pics/comments/abc1/title/def2" gives post
 * "abc1" and comment "def2".
 */
const POST_LINKS: Readonly<Record<NoticePlatform, { post: RegExp; comment?: RegExp }>> = {
  instagram: { post: /[/.]instagram\.com\/(?:p|reel)\/([\w-]+)/, comment: /\/c\/(\d+)/ },
  threads: { post: /[/.]threads\.(?:net|com)\/(?:@[\w.]+\/post|t)\/([\w-]+)/ },
  facebook: FACEBOOK_LINK,
  facebook_group: FACEBOOK_LINK,
  reddit: {
    post: /[/.]reddit\.com\/(?:(?:r|user)\/[\w-]+\/)?comments\/([a-z\d]+)/,
    comment: /\/comments\/[a-z\d]+\/[^/?#]*\/([a-z\d]+)/,
  },
  youtube: {
    post: /[/.](?:youtube\.com\/(?:shorts\/|.{0,300}?[?&]v=)|youtu\.be\/)([\w-]{11})/,
    comment: /[?&]lc=([\w.-]+)/,
  },
  tiktok: { post: /[/.]tiktok\.com\/@[\w.]+\/(?:video|photo)\/(\d+)/, comment: /[?&]comment_id=(\d+)/ },
  x: { post: /[/.](?:x|twitter)\.com\/\w+\/(?:web\/)?status\/(\d+)/ },
  discord: { post: /[/.]discord\.com\/channels\/\d+\/(\d+)/, comment: /\/channels\/\d+\/\d+\/(\d+)/ },
};

/** The platform's own ids of the post, and of the comment, that a link leads to, also through a click tracker. */
export function postRefOfUrl(platform: NoticePlatform, url: string): PostRef | undefined {
  const target = decodeLoose(url);
  const { post, comment } = POST_LINKS[platform];
  const post_ref = post.exec(target)?.[1];
  const comment_ref = comment?.exec(target)?.[1];
  // A comment id without a post id gives undefined, since PostRef requires the post.
  return post_ref ? { post_ref, ...(comment_ref && { comment_ref }) } : undefined;
}
