/*
 * Turns the images and files attached to a person's words into what a model can be given. The work
 * itself is done by an optional port, and `inlineAttachmentsOf` decides whether it is needed at
 * all.
 */
import type { Actor } from "@plenvaro/contracts";
import { ApiError } from "../../gateway/api-error.ts";
import type { ChatImage, UploadedFile } from "../assistant/assistant-port.ts";

interface Attached {
  images: readonly ChatImage[];
  files: readonly UploadedFile[];
}

/** What a model gets of the things that a person attached to their words. */
export interface InlineAttachments {
  images: readonly ChatImage[];
  /** The text of each file, fenced. */
  documents: readonly { name: string; text: string }[];
}

export type InlineAttachmentsPort = (request: Actor & Attached & { said: string }) => Promise<InlineAttachments>;

/**
 * One shared object for each message without attachments, so its lists mustn't be changed in
 * place.
 */
export const NO_ATTACHMENTS: InlineAttachments = { images: [], documents: [] };

export async function inlineAttachmentsOf(
  { inlineAttachments }: { inlineAttachments?: InlineAttachmentsPort },
  actor: Actor,
  said: string,
  { images = [], files = [] }: Partial<Attached>,
): Promise<InlineAttachments> {
  // Comes before the check for the port, so plain messages still work in a process that has none.
  if (images.length === 0 && files.length === 0) return NO_ATTACHMENTS;
  if (!inlineAttachments) {
    throw new ApiError("not_implemented", "这个服务进程还收不了附件，去掉图 / 资料再发一次。");
  }
  // Both lists are set by now, as a missing one has become empty: one image and no files arrive as
  // one image and `[]`.
  return inlineAttachments({ ...actor, said, images, files });
}
