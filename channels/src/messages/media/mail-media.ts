import { cutCharacters, cutText } from "@plenvaro/contracts/cut-text";
import { singleSpaced } from "@plenvaro/contracts/lenient";
import { htmlToText } from "@plenvaro/web-pages";
import type { MessageAttachment, MessageRecord } from "../message.ts";
import { inlineCidImages, type EmbeddedPart } from "./embedded-images.ts";
import { sanitizeMailHtml } from "./sanitize.ts";

/** Raise it when `mailMediaOf` gives something better for mail that is stored already. */
export const MESSAGE_MEDIA_VERSION = 2;

/**
 * Bytes that a mail program left in the text, where they help no reader and cost a model dearly. Written as `{40,}`,
 * the pattern overflows the stack on a large image.
 */
export const DATA_BLOB = /\[?data:[\w.+-]{1,40}\/[\w.+-]{1,80};base64,[\w+/=]{40}[\w+/=]*\]?/i;

const SNIPPET_CHARS = 120;
/** Every search and every screen reads the stored text. The raw store has all of it. */
export const MAIL_TEXT_MAX_CHARS = 300_000;

/** What the MIME parser gives, with its "cid:" links left as they are. */
export interface ParsedBody {
  html?: string | false;
  text?: string;
  attachments: readonly (EmbeddedPart & { filename?: string })[];
}

export interface MailMedia extends Pick<MessageRecord, "html" | "text" | "snippet" | "has_remote_images"> {
  attachments: (MessageAttachment & { content: Uint8Array })[];
}

/** The body of a mail as it is stored. The caller keeps each attachment's content and notes its `ref`. */
export function mailMediaOf({ html, text, attachments }: ParsedBody): MailMedia {
  const clean = html ? sanitizeMailHtml(html) : undefined;
  const shown = clean && inlineCidImages(clean.html, attachments);
  const whole = text?.trim() || htmlToText(clean?.html ?? "");
  const body = cutText(whole.split(DATA_BLOB).join("[图片]"), MAIL_TEXT_MAX_CHARS);
  return {
    ...(shown && { html: shown.html }),
    text: body,
    snippet: cutCharacters(singleSpaced(cutText(body, 20 * SNIPPET_CHARS)), SNIPPET_CHARS),
    has_remote_images: clean?.has_remote_images ?? false,
    attachments: attachments.map(({ cid = "", filename, contentType, content }, place) => ({
      id: `att_${place + 1}`,
      name: filename || `附件 ${place + 1}`,
      mime: contentType,
      size: content.length,
      // An image that didn't fit into the HTML has to be offered as a file.
      ...(shown?.used.has(cid) && { inline: true }),
      content,
    })),
  };
}
