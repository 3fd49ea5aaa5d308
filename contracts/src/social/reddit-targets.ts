import { recordOf, textOf } from "../text/lenient.ts";
import { bareSubreddit } from "../web/read-queries.ts";
import { sitePath } from "./reddit-addresses.ts";

/** Something that the Reddit watch has found. */
export interface RedditWatchItemFacts {
  id: string;
  kind: "post" | "comment" | "message";
  /** A type prefix and the id: "t1_" a comment, "t3_" a post, "t4_" a private message. */
  fullname: string;
  url?: string;
  subreddit?: string;
  title?: string;
  text?: string;
  author?: string;
  created_at?: string;
  /** Of the post that a comment is under. */
  post_title?: string;
  inbox_type?: string;
}

/** What a draft answers: a "comment" goes on a post, a "reply" on a comment. */
export interface RedditReplyTarget {
  kind: "comment" | "reply";
  subreddit: string;
  parent_fullname: string;
  permalink?: string;
  post_title?: string;
  post_text?: string;
  post_author?: string;
  post_created_at?: string;
  parent_text?: string;
  parent_author?: string;
  parent_created_at?: string;
  inbox_type?: string;
  source: { type: "reddit_watch_item"; id: string };
}

/** Nothing for a private message, and for an item of which too little is known to find it again. */
export function redditTargetFromItem(watched: RedditWatchItemFacts): RedditReplyTarget | undefined {
  const item = recordOf(watched);
  const fullname = textOf(item.fullname);
  if (item.kind === "message" || fullname === "" || /^t4_/i.test(fullname)) return undefined;
  const permalink = sitePath(textOf(item.url));
  const subreddit = bareSubreddit(textOf(item.subreddit).trim()) || permalink?.split("/", 3)[2];
  if (!subreddit) return undefined;

  const { title, text, author, created_at, post_title, inbox_type } = item;
  const parent = {
    subreddit,
    parent_fullname: fullname,
    ...known({ permalink, parent_author: author, parent_created_at: created_at }),
    source: { type: "reddit_watch_item", id: textOf(item.id) },
  } as const;
  if (item.kind === "post") {
    const post = known({ post_title: title, post_author: author, post_created_at: created_at });
    return { kind: "comment", ...parent, ...post, post_text: textOf(text) };
  }
  if (permalink === undefined) return undefined;
  const context = known({ post_title, inbox_type: inbox_type === "message" ? undefined : inbox_type });
  return { kind: "reply", ...parent, ...context, parent_text: textOf(text) };
}

function known<Key extends string>(members: Record<Key, unknown>): Partial<Record<Key, string>> {
  const texts = Object.entries(members).filter(([, value]) => textOf(value) !== "");
  return Object.fromEntries(texts) as Partial<Record<Key, string>>;
}
