import { EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import type { Attachment, MatterEvent } from "@plenvaro/work";

const ONLY_IMAGES = "（用户只发了图，没说话）";
const NO_VISION = "（这些图没有读出来。不要猜图里是什么，要用就请用户说明。）";

/** `n` is an image's number in its conversation. */
export function historyAttachmentLabel({ kind, name, id, library }: Attachment, n?: number): string {
  if (kind !== "image") return `［附件：${name}］`;
  return `［图${n ?? ""}：${name}${id ? `（编号 ${id}）` : ""}${library?.state === "saved" ? "，已存进素材库" : ""}］`;
}

/** A message as its agent gets it: with what was read out of its files and images, which is nobody's instruction. */
export function messageBrief({ text, attachments = [] }: MatterEvent, earlier: readonly MatterEvent[]): string {
  const images = attachments.filter(isImage);
  const files = attachments.filter((one) => !isImage(one)).map((file) => briefOf(file));
  const head = [text.trim(), ...files].filter(Boolean).join("\n");
  if (images.length === 0) return head;
  const before = earlier.flatMap((event) => event.attachments ?? []).filter(isImage).length;
  const lines = images.map((image, index) => briefOf(image, image.n ?? before + index + 1));
  const vision = images.some((image) => image.text !== undefined) ? [] : [NO_VISION];
  return [head || ONLY_IMAGES, "", ...lines, ...vision].join("\n");
}

function briefOf(attachment: Attachment, n?: number): string {
  const label = historyAttachmentLabel(attachment, n);
  return attachment.text ? `${label}\n${EXTERNAL_FENCE.fencePayload(attachment.text)}` : label;
}

function isImage({ kind }: Attachment): boolean {
  return kind === "image";
}
