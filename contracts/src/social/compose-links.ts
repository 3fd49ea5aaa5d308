import { cutCharacters } from "../text/cut-text.ts";
import { textOf } from "../text/lenient.ts";

export interface ComposeLink {
  url: string;
  /** The link carries the text of the post. */
  prefilled: boolean;
}

const BODY_MAX = 2_800;
const FACEBOOK_PAGE = /^https:\/\/(?:www\.)?facebook\.com\//i;

/** Each is followed by the encoded text. */
const PREFILLED_PAGES = new Map([
  ["x", "https://x.com/intent/post?text="],
  ["threads", "https://www.threads.com/intent/post?text="],
  ["linkedin", "https://www.linkedin.com/feed/?shareActive=true&text="],
]);

const EMPTY_PAGES = new Map([
  ["facebook", "https://www.facebook.com/"],
  ["meta", "https://www.facebook.com/"],
  ["instagram", "https://www.instagram.com/"],
  ["tiktok", "https://www.tiktok.com/tiktokstudio/upload"],
  ["youtube", "https://studio.youtube.com/"],
]);

/** Where a person finishes a post by hand. `account_url`: the brand's own page on that channel. */
export function socialComposeUrl(channel: string, body: string, account_url?: string): ComposeLink | undefined {
  const prefilled = PREFILLED_PAGES.get(channel);
  if (prefilled) {
    // Half a character can't be encoded.
    const text = cutCharacters(textOf(body), BODY_MAX).toWellFormed();
    return { url: `${prefilled}${encodeURIComponent(text)}`, prefilled: true };
  }
  const hasOwnPage = (channel === "facebook" || channel === "meta") && FACEBOOK_PAGE.test(textOf(account_url));
  const url = hasOwnPage ? account_url : EMPTY_PAGES.get(channel);
  return url === undefined ? undefined : { url, prefilled: false };
}
