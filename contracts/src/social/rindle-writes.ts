import { anyOf } from "../text/any-of.ts";
import { normalizedTextOf, recordOf, textOf } from "../text/lenient.ts";

/** What the scripted browser reports of one write. */
export interface RindleWriteFacts {
  /** "sent", "filled" (in the box, not sent), "needs_human", "blocked", "needs_login", or a failure. */
  state: string;
  /** The send button was pressed. */
  clicked?: boolean;
  /** The page is with the person, who hands it back. */
  handed_off?: boolean;
  why?: string;
  /** How many images the post showed when it was read back. */
  images_seen?: number;
}

/** "plugin": fall back to the browser extension. */
export type RindleWriteNext = "stop" | "gone" | "done" | "review" | "wait_human" | "plugin";
export type RindleHandoffScene = "review" | "login" | "blocked" | "prompt" | "took_over";

const WRITE_PLATFORMS = new Map<string, { post?: string; reply: string }>([
  ["facebook", { post: "facebook-post", reply: "facebook-comment" }],
  // A group's comment box is the same as a page's.
  ["facebook_group", { reply: "facebook-comment" }],
  ["instagram", { post: "instagram-post", reply: "instagram-comment" }],
  ["x", { post: "x-post", reply: "x-reply" }],
  ["linkedin", { post: "linkedin-post", reply: "linkedin-comment" }],
  ["tiktok", { post: "tiktok-post", reply: "tiktok-comment" }],
  ["threads", { reply: "threads-reply" }],
  ["youtube", { reply: "youtube-reply" }],
]);

/** These end a write for good, so a box that wasn't found or a tab that was closed is not among them. */
const TARGET_GONE = anyOf(
  /\b(?:target|parent|post|thread|comment|tweet|video)[ _-](?:was |is |has been )?(?:gone|deleted|removed|locked|archived)\b/,
  /\b(?:comments|replies|commenting)[ _-](?:are |is |have been |has been )?(?:turned off|disabled|closed|locked)\b/,
  /\bthis (?:post|tweet|video|content) (?:is (?:unavailable|no longer available)|isn['’]t available)/,
  /(?:帖子?|评论|推文|视频|内容)(?:已经?被?|被)(?:作者|版主)?(?:删除?|移除|锁定?|归档)/,
  /(?:帖子|评论|推文|视频)不存在|评论(?:区|功能)?已关闭|已关闭评论/,
);

/** In these states the page was there to write on, or was never reached. */
const NEVER_GONE = new Set<unknown>(["sent", "filled", "needs_human", "needs_login"]);
const PERMISSION_PROMPT = /显示通知|permission prompt/i;

export function rindlePostPlatformOf(channel: string): string | undefined {
  return WRITE_PLATFORMS.get(channel)?.post;
}

export function rindleReplyPlatformOf(channel: string): string | undefined {
  return WRITE_PLATFORMS.get(channel)?.reply;
}

/** Send was pressed and nothing confirmed it. It may be out, so nothing tries it again by itself. */
export function isUnconfirmedWrite(result: RindleWriteFacts): boolean {
  const { state, clicked } = recordOf(result);
  return clicked === true && state !== "sent";
}

/** What was to be answered no longer takes an answer: deleted, locked or archived. */
export function rindleWriteGone(result: RindleWriteFacts): boolean {
  const { state, why } = recordOf(result);
  return !NEVER_GONE.has(state) && TARGET_GONE.test(normalizedTextOf(why));
}

export function rindleWriteNextRaw(result: RindleWriteFacts): RindleWriteNext {
  if (isUnconfirmedWrite(result)) return "stop";
  if (rindleWriteGone(result)) return "gone";
  const { state, handed_off } = recordOf(result);
  if (state === "sent") return "done";
  if (state === "filled") return "review";
  if (state === "needs_human") return "wait_human";
  if (handed_off === true && (state === "blocked" || state === "needs_login")) return "wait_human";
  return state === "blocked" ? "stop" : "plugin";
}

/** What the person is shown when the scripted browser has stopped for them. */
export function rindleHandoffSceneOf(result: RindleWriteFacts): RindleHandoffScene | undefined {
  if (isUnconfirmedWrite(result)) return undefined;
  const { state, why } = recordOf(result);
  if (state === "filled") return "review";
  if (state === "needs_login") return "login";
  if (state === "blocked") return "blocked";
  if (state !== "needs_human") return undefined;
  return PERMISSION_PROMPT.test(textOf(why)) ? "prompt" : "took_over";
}

/** `sent`: how many images the write carried. Nothing when the readback saw them all. */
export function replyImagesReadbackNote(
  sent: number,
  result?: Pick<RindleWriteFacts, "images_seen">,
): string | undefined {
  if (!Number.isFinite(sent) || sent <= 0) return undefined;
  const seen = recordOf(result).images_seen;
  if (typeof seen !== "number") return `已发出，但没读回那一条，${sent} 张图在不在没核上——去页面上看一眼`;
  if (seen === 0) return `已发出，但回读那一条时没看到图（带了 ${sent} 张）——去页面上看一眼，图没上去就在平台上补`;
  return seen < sent ? `已发出，回读只看到 ${seen} 张图（带了 ${sent} 张）——去页面上看一眼` : undefined;
}
