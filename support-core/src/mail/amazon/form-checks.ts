/*
 * Holds an Amazon draft against limits of form: layout, images, attachments, total size, subject
 * and recipient. Each exported check reads the draft alone and keeps no state, so they can run in
 * any order; checkLayout passes the HTML on to checkImages. Limits are inclusive: a draft at the
 * limit passes, and one above it makes a finding.
 */
import { cutText } from "@plenvaro/contracts/text";
import { isMarketplaceRelayAddress } from "./addresses.ts";
import type { AmazonAttachment, AmazonDraft, Finding } from "./outbound-draft.ts";
import { CENTERED_RES, FONT_SIZE_RES } from "./outbound-words.ts";

const AMAZON_MAX_ATTACHMENTS = 5;
const AMAZON_ALLOWED_ATTACHMENT_EXTENSIONS = ["pdf", "jpg", "jpeg", "png", "txt", "doc", "docx"];
/**
 * 10,485,760 bytes. The finding's text in checkAttachments says "10MB" in words of its own and has
 * to change with this.
 */
const AMAZON_MAX_MESSAGE_BYTES = 10 * 1024 * 1024;

const ALLOWED_ATTACHMENT_MIME = new Set([
  "application/pdf",
  "image/jpeg",
  "image/png",
  "text/plain",
  "application/msword",
  "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
]);
/**
 * Used only in the finding's text. The two patterns below count to three by themselves, so a new
 * limit has to be set there too.
 */
const MAX_CONSECUTIVE_LINE_BREAKS = 2;
const MAX_FONT_SIZE_VARIETY = 3;
const MOST_IMAGE_WIDTH_PERCENT = 80;

/**
 * Blanks and tabs between the breaks don't interrupt the row: one empty line between paragraphs
 * passes, two are too many.
 */
const TEXT_BREAKS = /(?:\r?\n[ \t]*){3}/;
const HTML_BREAKS = /(?:<br\b[^<>]{0,100}>\s*){3}/i;
const IMAGE = /<img\b[^<>]{0,4000}>/gi;

export function checkLayout({ body_text, body_html: html = "" }: AmazonDraft): Finding[] {
  const centered = CENTERED_RES.map((pattern) => pattern.exec(html)?.[0]).find((match) => match !== undefined);
  const hasGap = TEXT_BREAKS.test(body_text) || HTML_BREAKS.test(html);
  // Sizes are compared without blanks and in lower case: "12 PX" and "12px" are one size, "12px"
  // and "1em" two. Three different sizes pass, a fourth does not.
  const sizes = new Set(
    FONT_SIZE_RES.flatMap((pattern) => [...html.matchAll(pattern)]).map(([, size = ""]) =>
      size.replace(/\s+/g, "").toLowerCase(),
    ),
  );
  return [
    centered && {
      code: "centered_text",
      detail: "Amazon 站内信禁止居中排版，正文一律左对齐。",
      evidence: cutText(centered, 40),
    },
    hasGap && {
      code: "excess_line_breaks",
      detail: `正文出现超过 ${MAX_CONSECUTIVE_LINE_BREAKS} 个连续换行，Amazon 排版规则不允许，请压缩空行。`,
    },
    sizes.size > MAX_FONT_SIZE_VARIETY && {
      code: "font_variety",
      detail: `正文用了 ${sizes.size} 种字号，Amazon 排版规则上限是 ${MAX_FONT_SIZE_VARIETY} 种。`,
      evidence: cutText([...sizes].join(", "), 60),
    },
    ...checkImages(html),
  ];
}

export function checkAttachments({ body_text, body_html = "", attachments = [] }: AmazonDraft): Finding[] {
  // Only the first refused file is named in the finding.
  const refused = attachments.find((attachment) => !isAccepted(attachment));
  // Starts from the bodies in UTF-8 bytes, where a Chinese character takes three, and adds the
  // files. A file without a stated size counts as 0.
  const bytes = attachments.reduce(
    (sum, { size_bytes = 0 }) => sum + size_bytes,
    Buffer.byteLength(body_text) + Buffer.byteLength(body_html),
  );
  const types = AMAZON_ALLOWED_ATTACHMENT_EXTENSIONS.join("/").toUpperCase();
  return [
    attachments.length > AMAZON_MAX_ATTACHMENTS && {
      code: "attachment_count",
      detail: `附件 ${attachments.length} 个，超过 Amazon 上限 ${AMAZON_MAX_ATTACHMENTS} 个。`,
    },
    refused && {
      code: "attachment_type",
      detail: `附件类型不被 Amazon 接受（只允许 ${types}）。`,
      evidence: cutText(`${refused.filename} (${mimeOf(refused) || "未知类型"})`, 80),
    },
    bytes > AMAZON_MAX_MESSAGE_BYTES && {
      code: "message_size",
      detail: `整封邮件约 ${(bytes / 1024 / 1024).toFixed(1)}MB，超过 Amazon 上限 10MB。`,
    },
  ];
}

/** Amazon takes a seller's mail only as the answer to a buyer, at the address from which that buyer wrote. */
export function checkSubjectAndThread({ to_address, subject, is_reply_to_buyer_thread }: AmazonDraft): Finding[] {
  // Either kind of bracket will do, as in "[Important]" or "【重要】". The word without brackets is
  // left alone.
  const important = /[[【]\s?(?:important|重要)\s?[\]】]/i.exec(subject)?.[0];
  return [
    important && {
      code: "important_tag",
      detail: "标题里有「重要」标记。Amazon 只许它出现在完成订单必需的消息里，普通回信去掉它。",
      evidence: important,
    },
    !is_reply_to_buyer_thread && {
      code: "not_a_reply",
      detail: "这封不是在回买家的来信。Amazon 站内信只能回复买家发起的往来。",
    },
    !isMarketplaceRelayAddress(to_address) && {
      code: "not_relay_address",
      detail: "收件地址不是 Amazon 的中转地址，这封信到不了买家的站内消息。",
    },
  ];
}

function checkImages(html: string): Finding[] {
  const images = html.match(IMAGE) ?? [];
  // The colon right after "http" keeps "https:" from matching.
  const insecure = images.find((image) => /\bsrc\s{0,5}=\s{0,5}["']?http:/i.test(image));
  // Covers the attribute and the style, such as width="100%" and "width: 100%". A width in pixels,
  // or none, becomes NaN, which is never greater than 80, so such an image passes.
  const wide = images.find(
    (image) => Number(/\bwidth\s{0,5}[=:]\s{0,5}["']?(\d{1,4})\s{0,5}%/i.exec(image)?.[1]) > MOST_IMAGE_WIDTH_PERCENT,
  );
  return [
    insecure && {
      code: "insecure_image",
      detail: "正文图片用了不加密的 http 地址，Amazon 不接受。",
      evidence: cutText(insecure, 80),
    },
    wide && {
      code: "image_width",
      detail: `正文图片宽过 ${MOST_IMAGE_WIDTH_PERCENT}%，Amazon 排版规则不允许。`,
      evidence: cutText(wide, 80),
    },
  ];
}

function isAccepted(attachment: AmazonAttachment): boolean {
  // A name without a dot gives an empty extension, which is not on the list, so the file is
  // refused. "scan.PDF" is compared as "pdf".
  const extension = /\.([^.]+)$/.exec(attachment.filename)?.[1]?.toLowerCase() ?? "";
  return AMAZON_ALLOWED_ATTACHMENT_EXTENSIONS.includes(extension) && ALLOWED_ATTACHMENT_MIME.has(mimeOf(attachment));
}

function mimeOf({ content_type }: AmazonAttachment): string {
  // Parameters are cut off: "text/plain; charset=utf-8" becomes "text/plain". An empty type stays
  // empty, and checkAttachments then shows "未知类型".
  return (content_type.split(";", 1)[0] ?? "").trim().toLowerCase();
}
