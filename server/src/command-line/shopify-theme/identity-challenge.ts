import { stripVTControlCharacters } from "node:util";
import { withoutEnding } from "../jobs/login-output.ts";

export interface IdentityChallenge {
  /** Where the person confirms who they are. Missing when the tool named no place of Shopify's. */
  url?: string;
}

const PHRASE = /verify your identity/i;
const SHOPIFY_DOMAINS = ["shopify.com", "myshopify.com"];

/** Whether the tool's output asks the person to confirm who they are. */
export function identityChallengeOf(output: string, shop: string): IdentityChallenge | undefined {
  const text = stripVTControlCharacters(output);
  const phraseAt = text.search(PHRASE);
  if (phraseAt < 0) return undefined;
  const linkAt = text.indexOf("https://", phraseAt);
  if (linkAt < 0) return {};
  const rest = text.slice(linkAt);
  const end = rest.search(/\sin\s+a\s+browser/i);
  // The tool breaks a long link over several lines.
  const written = end < 0 ? (/^\S+/.exec(rest)?.[0] ?? "") : rest.slice(0, end).replace(/\s+/g, "");
  const url = withoutEnding(written, `"'\\.,;)]`);
  return isShopifys(url, shop) ? { url } : {};
}

export function verifyNeededText(url?: string): string {
  const opening = "Shopify 要先确认是你本人在操作，需要在浏览器里完成一次身份核验（不是工具坏了）。";
  return url === undefined
    ? `${opening}请在登录了同一个 Shopify 账号的浏览器里打开店铺后台，按提示完成核验，再让我接着做。`
    : `${opening}请在登录了同一个 Shopify 账号的浏览器里打开下面这个链接，完成核验后再让我接着做：\n${url}`;
}

function isShopifys(link: string, shop: string): boolean {
  const url = URL.parse(link);
  if (url?.protocol !== "https:" || url.username !== "" || url.password !== "") return false;
  return url.hostname === shop || SHOPIFY_DOMAINS.some((domain) => `.${url.hostname}`.endsWith(`.${domain}`));
}
