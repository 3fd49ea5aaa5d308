/*
 * Turns the attachments of a composed mail into files ready to send, or refuses them all with an
 * invalid_input error at the first that breaks a rule. Each name is cleaned before its bytes are
 * checked, because the refusals quote it.
 */
import { ApiError } from "@plenvaro/api";
import type { OutgoingAttachment } from "@plenvaro/channels/email";
import { sniffImageType, type ComposeInput } from "@plenvaro/channels/messages";
import { tailOfText } from "@plenvaro/contracts/text";

const MAX_FILES = 5;
const MAX_BYTES = 5 * 1024 * 1024;
const IMAGE_TYPES: ReadonlySet<string> = new Set(["image/png", "image/jpeg", "image/webp", "image/gif"]);
const TYPE_BY_EXTENSION = new Map([
  ["pdf", "application/pdf"],
  ["docx", "application/vnd.openxmlformats-officedocument.wordprocessingml.document"],
  ["xlsx", "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet"],
  ["csv", "text/csv"],
  ["md", "text/markdown"],
  ["txt", "text/plain"],
]);

export function outgoingFiles({ attachments = [] }: Pick<ComposeInput, "attachments">): OutgoingAttachment[] {
  if (attachments.length > MAX_FILES) throw new ApiError("invalid_input", `一封信最多带 ${MAX_FILES} 个附件。`);
  return attachments.map(({ name, data }) => {
    // Only what follows the last slash or backslash counts. A name with nothing left becomes "附件",
    // which has no extension, so its content must then be an image.
    const filename =
      tailOfText(
        name
          .split(/[\\/]/)
          .at(-1)
          ?.replace(/[\p{Cc}\p{Cf}"]/gu, "")
          .trim() ?? "",
        120,
      ) || "附件";
    const refusal = (why: string) => new ApiError("invalid_input", `「${filename}」${why}`);
    const content = Buffer.from(data, "base64");
    if (content.length === 0) throw refusal("是空的。");
    if (content.length > MAX_BYTES) throw refusal("超过 5 MB，发不了。");
    const sniffed = sniffImageType(content) ?? "";
    const extension = /\.([^.]+)$/.exec(filename)?.[1]?.toLowerCase() ?? "";
    // The bytes win over the name: a PNG called "a.pdf" goes out as image/png. Plain text called
    // "a.png" is refused, as "png" isn't in the map.
    const content_type = IMAGE_TYPES.has(sniffed) ? sniffed : TYPE_BY_EXTENSION.get(extension);
    if (!content_type)
      throw refusal("这种文件带不了：只收图（PNG / JPEG / WebP / GIF）和 .pdf / .docx / .xlsx / .csv / .md / .txt。");
    return { filename, content_type, content };
  });
}
