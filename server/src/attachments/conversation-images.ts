/*
 * Connects the image actions of a matter to one brand: who may see it, where the bytes go, and how
 * an image is declined or saved to the library. The shared image code gets these as callbacks and
 * works on the same file store as the other attachments.
 */
import { isVisibleTo } from "@plenvaro/work";
import type { Brand } from "../assembly/brand.ts";
import { declineChatImage, saveChatImage } from "../knowledge/index.ts";
import { createMatterImages } from "../work/index.ts";
import type { WorkModule } from "../work/work-module.ts";
import type { ConversationFiles } from "./conversation-files.ts";
import type { AttachmentSlots } from "./feature.ts";
import { NO_IMAGE } from "./matter-files.ts";

export function matterImagesOf(
  brand: Brand,
  { work, viewerOf }: Pick<WorkModule, "work" | "viewerOf">,
  store: ConversationFiles,
  { saveAsset }: Pick<AttachmentSlots, "saveAsset">,
): ReturnType<typeof createMatterImages> {
  const now = (): string => brand.clock.now();
  return createMatterImages({
    // An unknown matter gives the same false as one that is hidden from the actor.
    maySee(actor, matter_id) {
      const matter = work.getMatter(matter_id);
      return matter !== undefined && isVisibleTo(matter, viewerOf(actor));
    },
    chatAttachments: () => ({
      async put(matter_id, bytes) {
        const image = await store.putImage(matter_id, bytes);
        return image ? { image } : { refused: NO_IMAGE };
      },
      urlOf: (matter_id, id) => `/v1/matters/${matter_id}/attachments/${id}`,
      decline: (matter_id, attachment_id) => declineChatImage({ work, now }, { matter_id, attachment_id }),
    }),
    // No model that edits images is connected yet.
    editMask: () => false,
    ...(saveAsset && {
      // Present only if the slot was filled by the time this function is called, since `saveAsset`
      // is read once, from the parameters.
      saveToLibrary: (input) =>
        saveChatImage({ work, attachments: store, save: (asset) => saveAsset(brand, asset), now }, input),
    }),
  });
}
