import { textOf } from "../text/lenient.ts";
import { genuiMediaTrust } from "./media-trust.ts";

/** Stands in the brackets of the links that stay, while whatever else looks like a link is defused. */
const KEPT = "\uE000";
/** An escaped character, an opening bracket, a closing one with the target that follows it, or plain text. */
const TOKEN = /\\[\s\S]|!?\[|\](?:\(([^()]*(?:\([^()]*\)[^()]*)*)\))?|[^\\![\]]+|[\\!]/g;
const MAIL_TARGET = /^mailto:[^\s"'<>\\]+$/i;
/** "<scheme:target>" is a link too. */
const FOREIGN_AUTOLINK = /<(?!https?:\/\/|mailto:)(?=[a-z][a-z\d+.-]{1,31}:[^\s<>]*>)/gi;
/** A renderer would read such a target differently than it is judged here: "/&#47;host" is "//host" to it. */
const AMBIGUOUS_TARGET = /[[\]`]|&#?\w+;/;
/** Code and HTML can hide an image's closing bracket from a renderer, which then takes a later target for its source. */
const PLAIN_ALT = /^[^\\[\]`<]*$/;

/**
 * Turns each Markdown link that isn't to a web address, a mail address or a path of the workstation into its text, and
 * each image whose source isn't trusted. One pass, however deep they nest; the text never grows.
 */
export function unlink(text: string): string {
  const pieces: string[] = [];
  const openings: number[] = [];
  let lastVisible = -1;
  let lastKept = -1;
  for (const [token, target] of textOf(text).replaceAll(KEPT, "").matchAll(TOKEN)) {
    if (token === "[" || token === "![") {
      openings.push(pieces.push(token) - 1);
      continue;
    }
    const opening = token.startsWith("]") ? openings.pop() : undefined;
    if (opening === undefined || target === undefined) {
      if (token.trim() !== "") lastVisible = pieces.length;
      pieces.push(token);
      continue;
    }
    const isImage = pieces[opening] === "![";
    const stays = isImage
      ? pieces.length - opening <= 2 && isTrustedImage(pieces[opening + 1] ?? "", target)
      : lastVisible > opening && lastKept < opening && isAllowedLink(target);
    pieces[opening] = stays ? (isImage ? `!${KEPT}[` : "[") : "";
    if (stays) lastKept = lastVisible = pieces.push(`]${KEPT}(${target})`) - 1;
  }
  return defused(pieces.join("")).replaceAll(KEPT, "").replace(FOREIGN_AUTOLINK, "＜");
}

function isAllowedLink(target: string): boolean {
  return (genuiMediaTrust(target) !== undefined || MAIL_TARGET.test(target)) && !AMBIGUOUS_TARGET.test(target);
}

function isTrustedImage(alt: string, source: string): boolean {
  return PLAIN_ALT.test(alt) && genuiMediaTrust(source) === "direct" && !AMBIGUOUS_TARGET.test(source);
}

/** Unwrapping can join two halves into a new link or image, and "[name]: target" defines one. */
function defused(text: string): string {
  return text.replaceAll("](", "]（").replaceAll("]:", "]：").replaceAll("![", "！[");
}
