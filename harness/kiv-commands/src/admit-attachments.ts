/*
 * Turns the attachments of a command into frozen content blocks. Files are looked up by receipt in
 * a first pass, which sets images aside with their positions; the images are then stored together
 * and put back in their places.
 */
import type { Agent } from "@quorvane-ai/kiv-agent";
import { admitEncodedImages, AttachmentError, type EncodedImageUpload } from "@quorvane-ai/kiv-attachment";
import type { FileReference, ImageReference } from "@quorvane-ai/kiv-llm";
import type { Context } from "@quorvane-ai/trellon";
import type { CommandAttachment, CommandContentBlock, FileReceiptResolver } from "./command.ts";

/** Stores what came with a command. The blocks keep the order in which it was submitted. */
export async function admitAttachments(
  ctx: Context,
  agent: Agent,
  submitted: readonly CommandAttachment[],
  resolveReceipt: FileReceiptResolver | undefined,
): Promise<readonly CommandContentBlock[]> {
  const blocks: CommandContentBlock[] = [];
  const files = new Map<string, FileReference>();
  const images: EncodedImageUpload[] = [];
  const imagePositions: number[] = [];
  // Files come first, so that an unknown receipt leaves no image behind.
  for (const [position, attachment] of submitted.entries()) {
    if (attachment.type === "image") {
      images.push({ mediaType: attachment.mediaType, data: attachment.data, name: attachment.name });
      imagePositions.push(position);
      continue;
    }
    // A receipt that is submitted twice is resolved once, and both blocks share the file. Without
    // a resolver every receipt is unknown.
    const file = files.get(attachment.receiptId) ?? (await resolveReceipt?.(agent, attachment.receiptId));
    if (!file) throw new AttachmentError("File upload receipt is unknown for this session.", "ATTACHMENT_NOT_FOUND");
    files.set(attachment.receiptId, file);
    blocks.push({ type: "file", attachment: file });
  }
  for (const attachment of await storeImages(ctx, images)) {
    // Positions rise, so all that belongs before an image is already there. For image A, file F,
    // image B, blocks is [F] and the positions are 0 and 2: A makes it [A, F], then B goes in at
    // 2.
    blocks.splice(imagePositions.shift() ?? blocks.length, 0, { type: "image", attachment });
  }
  return Object.freeze(blocks.map((block) => Object.freeze(block)));
}

async function storeImages(ctx: Context, images: readonly EncodedImageUpload[]): Promise<readonly ImageReference[]> {
  // A command without images thus works without an attachment store.
  if (images.length === 0) return [];
  const store = ctx.get("attachments");
  if (!store) throw new Error("commands: images need the attachment store (load @quorvane-ai/kiv-attachment)");
  return admitEncodedImages(store, images);
}
