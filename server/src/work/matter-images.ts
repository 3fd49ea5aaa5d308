import { ApiError } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import type { Attachment } from "@plenvaro/work";

export interface StoredImage {
  id: string;
  kind: "image";
  mime: string;
  size: number;
  width?: number;
  height?: number;
}

/** Where the images of matters lie. */
export interface ChatAttachments {
  /** `refused` says why these bytes are not taken, in words for the person. */
  put(matter_id: string, bytes: Uint8Array, role?: "mask"): Promise<{ image: StoredImage } | { refused: string }>;
  urlOf(matter_id: string, attachment_id: string): string;
  /** Nothing when the matter holds no such image. */
  decline(matter_id: string, attachment_id: string): Attachment | undefined;
}

export interface LibrarySave {
  matter_id: string;
  attachment_id: string;
  by: string;
  /** Those that the image had, when absent. */
  tags?: string[] | undefined;
}

export interface MatterImageServices {
  maySee(actor: Actor, matter_id: string): boolean;
  chatAttachments(): ChatAttachments | undefined;
  /** Whether the model that edits images takes a mask. */
  editMask(): boolean;
  /** Gives nothing when the image or its bytes are gone. */
  saveToLibrary?: ((save: LibrarySave) => Promise<Attachment | undefined>) | undefined;
}

const NO_SUCH_IMAGE = "这件事里没有这张图";

/** What a person does with the images of a matter. The feature that stores attachments makes it, and lists its routes. */
export function createMatterImages(services: MatterImageServices) {
  const { saveToLibrary } = services;

  function storeFor(actor: Actor, matter_id: string, absent: string, unseen: string): ChatAttachments {
    const store = services.chatAttachments();
    if (!store) throw new ApiError("not_implemented", absent);
    return services.maySee(actor, matter_id) ? store : notFound(unseen);
  }

  const holding = (actor: Actor, matter_id: string) =>
    storeFor(actor, matter_id, "这个服务进程没有对话附件", NO_SUCH_IMAGE);

  return {
    async uploadAttachment(actor: Actor, matter_id: string, bytes: Uint8Array, role?: "mask") {
      const store = storeFor(actor, matter_id, "这个服务进程收不了对话附件", "没有这件事");
      const stored = await store.put(matter_id, bytes, role);
      if ("refused" in stored) throw new ApiError("invalid_input", stored.refused);
      const attachment = { ...stored.image, url: store.urlOf(matter_id, stored.image.id) };
      return { attachment, edit_mask: services.editMask() };
    },

    declineImage: (actor: Actor, matter_id: string, attachment_id: string): Attachment =>
      holding(actor, matter_id).decline(matter_id, attachment_id) ?? notFound(NO_SUCH_IMAGE),

    async saveImage(actor: Actor, matter_id: string, attachment_id: string, tags?: string[]): Promise<Attachment> {
      holding(actor, matter_id);
      if (!saveToLibrary) throw new ApiError("not_implemented", "这个服务进程没有品牌素材库");
      const saved = await saveToLibrary({ matter_id, attachment_id, tags, by: actor.person_id });
      return saved ?? notFound(`${NO_SUCH_IMAGE}（或原件不在了）`);
    },
  };
}

function notFound(message: string): never {
  throw new ApiError("not_found", message);
}
