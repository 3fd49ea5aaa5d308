import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import { textOf } from "../text/lenient.ts";
import { plainHost, webAddressOf } from "../web/hosts.ts";

export interface VideoLink {
  url: string;
  provider: "youtube" | "vimeo";
  video_id: string;
}

/** What the page of a link post showed after it was sent. */
export interface LinkPostReadback {
  post_type?: string;
  /** It shows a player. */
  embed?: boolean;
  href?: string;
}

const YOUTUBE_HOST = /^(?:(?:www|m|music)\.)?youtube(?:-nocookie)?\.com$/;
const YOUTUBE_ID = /^[\w-]{11}$/;
const YOUTUBE_ID_FOLLOWS = new Set(["shorts", "live", "embed", "v"]);
const VIMEO_HOST = /^(?:(?:www|player)\.)?vimeo\.com$/;

/** ASCII only, since Chinese goes on after an address without a blank. */
const ADDRESS = /https?:\/\/[\w!#$%&'()*+,./:;=?@~-]+/gi;
const MARKDOWN_LINK = /\[([^[\]]*)\]\((https?:\/\/[^\s()[\]]+)\)/gi;
const BRACKETED_ADDRESS = /[(（<](https?:\/\/[^\s()（）<>]+)[)）>]/gi;
// The look-behinds let a run be tried once, from its start.
const CLOSING_MARKS = /(?<![.,;:!?'*)。，；：！？）])[.,;:!?'*)。，；：！？）]+$/;
const SEPARATORS = /(?:[\s:：—–|·•👉➡→>-]|\uFE0F)+/gu;
const LEAD_IN = /^(?:视频|链接|地址|完整视频|video|link|youtube|full video|watch(?: it)?(?: here)?)?$/;

export function videoLinkOf(address: string): VideoLink | undefined {
  const url = trimAddress(address);
  const parsed = webAddressOf(url);
  if (!parsed) return undefined;
  const host = plainHost(parsed.hostname);
  const segments = parsed.pathname.split("/").filter((segment) => segment !== "");
  if (VIMEO_HOST.test(host)) {
    const video_id = segments.find((segment) => /^\d{6,}$/.test(segment));
    return video_id === undefined ? undefined : { url, provider: "vimeo", video_id };
  }
  const video_id = youtubeIdOf(host, segments, parsed.searchParams);
  return YOUTUBE_ID.test(video_id) ? { url, provider: "youtube", video_id } : undefined;
}

function youtubeIdOf(host: string, [first = "", second = ""]: string[], query: URLSearchParams): string {
  if (host === "youtu.be") return first;
  if (!YOUTUBE_HOST.test(host)) return "";
  if (first === "watch") return query.get("v") ?? "";
  return YOUTUBE_ID_FOLLOWS.has(first) ? second : "";
}

/** The body of a link post: without the link in any of its forms, and without a line that only announced it. */
export function withoutLink(text: string, link: string): string {
  const key = linkKey(link);
  return textOf(text)
    .split(/\r?\n/)
    .map((line) => lineWithout(line, key))
    .join("\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}

function lineWithout(line: string, key: string): string {
  const rest = line
    .replace(MARKDOWN_LINK, (whole, label: string, address: string) => (linkKey(address) === key ? label : whole))
    .replace(BRACKETED_ADDRESS, (whole, address: string) => (isOnly(address, key) ? "" : whole))
    .replace(ADDRESS, (found) => (linkKey(found) === key ? found.slice(trimAddress(found).length) : found));
  if (rest === line) return line;
  if (LEAD_IN.test(rest.trimEnd().replace(CLOSING_MARKS, "").replace(SEPARATORS, " ").trim().toLowerCase())) return "";
  return rest.replace(/[ \t]{2,}/g, " ").trimEnd();
}

/** Chinese words may follow an address within its brackets, and the URL parser would take them for part of it. */
function isOnly(address: string, key: string): boolean {
  return address.match(ADDRESS)?.[0] === address && linkKey(address) === key;
}

/** The body of a text post: with the link, once. */
export function withLink(text: string, link: string): string {
  const body = textOf(text);
  const key = linkKey(link);
  if (key === "" || body.match(ADDRESS)?.some((found) => linkKey(found) === key)) return body;
  return body.trim() === "" ? link : `${body.trimEnd()}\n\n${link}`;
}

/** A note for the card, unless the post came out with its player. `want`: the link on the card. */
export function linkPostReadbackNote(want: string, got?: LinkPostReadback): string | undefined {
  if (!isRecord(got)) return "已发出，但没读回帖子页，嵌入出没出来没核上——去帖子页看一眼";
  const type = textOf(got.post_type);
  if (type !== "" && type !== "link")
    return `已发出，但 Reddit 把它当成了「${type}」帖、不是链接帖——视频不会嵌入，去帖子页看一眼`;
  if (got.embed === true) return undefined;
  const shown = linkKey(textOf(got.href));
  return shown !== "" && shown !== linkKey(want)
    ? "已发出成链接帖，但链接栏里的地址和卡上的不一样、没出视频嵌入——去帖子页看一眼"
    : "已发出成链接帖，但 Reddit 没显示视频嵌入（只显示成链接）——去帖子页看一眼";
}

/** Equal for two addresses of one video. */
function linkKey(address: string): string {
  const video = videoLinkOf(address);
  return video ? `${video.provider} ${video.video_id}` : trimAddress(address);
}

/** Without the marks of the sentence around it. A bracket that was opened inside the address is its own. */
function trimAddress(address: string): string {
  const written = textOf(address).trim();
  const bare = written.replace(CLOSING_MARKS, "");
  return bare.lastIndexOf("(") > bare.lastIndexOf(")") && written[bare.length] === ")" ? `${bare})` : bare;
}
