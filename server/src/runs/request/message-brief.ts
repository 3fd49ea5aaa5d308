/*
 * Renders a message and its attachments as text for a model, in two sizes. The history gets a
 * one-line label for an attachment, while the brief also carries what was read out of files and
 * images. Image labels come from the same function in both.
 */
import { EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import type { Attachment, MatterEvent } from "@plenvaro/work";
import { attachmentBlocks, attachmentRef } from "../../attachments/index.ts";

const ONLY_IMAGES = "（用户只发了图，没说话）";
const NO_VISION = "（这些图没有读出来。不要猜图里是什么，要用就请用户说明。）";

/** `n` is an image's number in its conversation. */
export function historyAttachmentLabel({ kind, name, id, library }: Attachment, n?: number): string {
  if (kind !== "image") return `［附件：${name}］`;
  return `［图${n ?? ""}：${name}${id ? `（编号 ${id}）` : ""}${library?.state === "saved" ? "，已存进素材库" : ""}］`;
}

/** A message as its agent gets it: with what was read out of its files and images, which is nobody's instruction. */
export function messageBrief({ id, text, attachments = [] }: MatterEvent, earlier: readonly MatterEvent[]): string {
  const images = attachments.filter(isImage);
  // The index counts images too, so a file's reference follows its place in the whole list: after
  // one image, the first file has index 1.
  const files = attachments.flatMap((one, index) => {
    if (isImage(one)) return [];
    const file = { ...one, chars: one.text?.length ?? 0 };
    const ref = attachmentRef(id, index);
    return [...attachmentBlocks([file], () => ref), `（编号 ${ref}，起草时可以附上）`];
  });
  const head = [text.trim(), ...files].filter(Boolean).join("\n");
  if (images.length === 0) return head;
  const before = earlier.flatMap((event) => event.attachments ?? []).filter(isImage).length;
  // With three earlier images, the second one here becomes 5 unless it carries its own number.
  const lines = images.map((image, index) => imageBrief(image, image.n ?? before + index + 1));
  // One image with text, even empty text, drops the note.
  const vision = images.some((image) => image.text !== undefined) ? [] : [NO_VISION];
  return [head || ONLY_IMAGES, "", ...lines, ...vision].join("\n");
}

function imageBrief(image: Attachment, n: number): string {
  const label = historyAttachmentLabel(image, n);
  return image.text ? `${label}\n${EXTERNAL_FENCE.fencePayload(image.text)}` : label;
}

function isImage({ kind }: Attachment): boolean {
  return kind === "image";
}
