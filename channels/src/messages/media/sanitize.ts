import { cutText } from "@plenvaro/contracts/cut-text";
import sanitizeHtml from "sanitize-html";
import { REMOTE_SRC } from "./remote-images.ts";

/** What is longer is shown cut, since nothing else runs while it is read. The raw store has all of it. */
const MARKUP_MAX_CHARS = 300_000;
/** With the images that stand in it as Base64, which cost the parser little. */
const HTML_MAX_CHARS = 2_000_000;
/** The parser looks through all open elements for each tag, so its time grows with the square of their number. */
const TAGS_MAX = 20_000;

const STYLE_MAX_CHARS = 2000;
/** Each goes through a CSS parser, which is slow to refuse one. */
const STYLES_MAX = 3000;

const BASE64_RUN = /;base64,[a-z\d+/=]+/gi;

const TAGS =
  `a abbr address article b bdi bdo big blockquote br caption center cite code col colgroup dd del div dl dt em
  figcaption figure font footer h1 h2 h3 h4 h5 h6 header hr i img ins kbd li mark ol p pre q s section small span strike
  strong sub sup table tbody td tfoot th thead tr tt u ul wbr`.split(/\s+/);

const LAYOUT_ATTRIBUTES = `style dir lang title align valign width height bgcolor color face size border cellpadding
  cellspacing colspan rowspan start`.split(/\s+/);

/** None of them can lay the mail over the page around it. */
const STYLES = `color background background-color font font-family font-size font-style font-weight line-height
  letter-spacing text-align text-decoration text-transform vertical-align white-space word-break direction display float
  width min-width max-width height max-height list-style-type table-layout border border-top border-right border-bottom
  border-left border-color border-style border-width border-radius border-collapse border-spacing margin margin-top
  margin-right margin-bottom margin-left padding padding-top padding-right padding-bottom padding-left`.split(/\s+/);

/** No function but a colour's, and no escape with which to spell one: a style can't load anything. */
const INERT_VALUE = /^(?:(?:rgb|hsl)a?\([\d\s.,%/]{1,60}\)|[^()\\@]){1,300}$/i;

const EMBEDDED_IMAGE = /^(?:cid:|data:image\/(?:png|jpe?g|gif|webp);base64,)/i;

export interface SanitizedHtml {
  html: string;
  has_remote_images: boolean;
}

/** A mail's HTML in which nothing runs and nothing loads. The links of its remote images are kept, disarmed. */
export function sanitizeMailHtml(html: string): SanitizedHtml {
  let has_remote_images = false;
  let styles = 0;
  const clean = sanitizeHtml(cutMailHtml(html), {
    allowedTags: TAGS,
    nonTextTags: ["script", "style", "title", "textarea", "option", "template", "svg"],
    allowedAttributes: { "*": LAYOUT_ATTRIBUTES, a: ["href", "target", "rel"], img: ["src", "alt", REMOTE_SRC] },
    allowedStyles: { "*": Object.fromEntries(STYLES.map((name) => [name, [INERT_VALUE]])) },
    allowedSchemes: ["http", "https", "mailto", "tel"],
    allowedSchemesByTag: { img: ["cid", "data"] },
    transformTags: {
      "*"(tagName, { style, ...rest }) {
        const isKept = style !== undefined && style.length <= STYLE_MAX_CHARS && ++styles <= STYLES_MAX;
        return { tagName, attribs: isKept ? { ...rest, style } : rest };
      },
      a(tagName, { href = "", ...rest }) {
        // A relative link would lead into the workstation.
        const link = /^\s*(?:https?:\/\/|mailto:|tel:)/i.test(href) && { href: linkOf(href) };
        return { tagName, attribs: { ...rest, ...link, target: "_blank", rel: "noopener noreferrer nofollow" } };
      },
      img(tagName, { src = "", [REMOTE_SRC]: _, ...rest }) {
        const link = linkOf(src).replace(/^\/\//, "https://");
        if (EMBEDDED_IMAGE.test(link)) return { tagName, attribs: { ...rest, src: link } };
        if (!/^https?:\/\//i.test(link)) return { tagName, attribs: rest };
        has_remote_images = true;
        return { tagName, attribs: { ...rest, [REMOTE_SRC]: link } };
      },
    },
  });
  return { html: clean, has_remote_images };
}

/** The library takes comments out of a link one by one, in quadratic time. Encoded, it means the same and has none. */
function linkOf(written: string): string {
  return written.trim().replaceAll("<", "%3C");
}

export function cutMailHtml(html: string): string {
  const whole = cutText(html, HTML_MAX_CHARS);
  let end = MARKUP_MAX_CHARS;
  for (const { 0: run, index } of whole.matchAll(BASE64_RUN)) if (index < end) end += run.length;
  const text = cutText(whole, end);
  const [firstBeyond] = text.matchAll(/<\/?[a-z]/gi).drop(TAGS_MAX);
  return text.slice(0, firstBeyond?.index);
}
