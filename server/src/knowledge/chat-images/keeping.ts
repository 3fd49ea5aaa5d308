import { singleSpaced } from "@plenvaro/contracts/lenient";
import { cutText } from "@plenvaro/contracts/text";
import type { Attachment, Work } from "@plenvaro/work";
import type { LibrarySave } from "../../work/matter-images.ts";

/** Where the bytes of a conversation's attachments lie. */
export interface AttachmentBytes {
  putFile(matter_id: string, bytes: Uint8Array, name: string): Promise<{ id: string; mime: string; size: number }>;
  read(matter_id: string, attachment_id: string): Promise<Uint8Array | undefined>;
}

export interface ChatImageDeps {
  work: Work;
  attachments: Pick<AttachmentBytes, "read">;
  /** Into the brand's asset library. Gives the asset's id. */
  save(asset: { bytes: Uint8Array; filename: string; matter_id: string; tags: string[]; by: string }): Promise<string>;
  now(): string;
}

type ImageRef = Pick<LibrarySave, "matter_id" | "attachment_id">;

const MOST_TAGS = 8;
const TAG_CHARS = 24;

/** The saves that are under way, by matter and attachment. A second click joins the first. */
const saving = new Map<string, Promise<Attachment | undefined>>();

/** Nothing when the image or its bytes are gone. One that is saved already is not saved again. */
export async function saveChatImage(deps: ChatImageDeps, input: LibrarySave): Promise<Attachment | undefined> {
  const image = findChatImage(deps.work, input);
  if (!image || image.library?.state === "saved") return image;
  const key = `${input.matter_id}:${image.id}`;
  const saved = saving.get(key) ?? saveToLibrary(deps, input, image).finally(() => saving.delete(key));
  saving.set(key, saved);
  return saved;
}

async function saveToLibrary(deps: ChatImageDeps, input: LibrarySave, image: Attachment) {
  const { matter_id, attachment_id, by } = input;
  const bytes = await deps.attachments.read(matter_id, attachment_id);
  if (!bytes) return undefined;
  const tags = cleanLibraryTags(input.tags ?? image.library?.tags ?? []);
  const asset_id = await deps.save({ bytes, filename: image.name, matter_id, tags, by });
  const library = { state: "saved" as const, asset_id, ...(tags.length > 0 && { tags }), at: deps.now() };
  return deps.work.reviseAttachment(matter_id, attachment_id, { library })?.attachment;
}

/** A declined image can still be saved. A saved one stays saved. */
export function declineChatImage(
  { work, now }: Pick<ChatImageDeps, "work" | "now">,
  input: ImageRef,
): Attachment | undefined {
  const image = findChatImage(work, input);
  if (!image || image.library) return image;
  return work.reviseAttachment(input.matter_id, image.id, { library: { state: "declined", at: now() } })?.attachment;
}

/** `read` is what was read out of the file. It gets the id of the stored bytes, where they could be stored. */
export async function keepFileOriginal<Read extends { name: string }>(
  store: Pick<AttachmentBytes, "putFile"> | undefined,
  matter_id: string,
  file: { data: string },
  read: Read,
): Promise<Read | (Read & Attachment)> {
  // The agent has the file's text all the same. Only the download is missing.
  const stored = await store?.putFile(matter_id, Buffer.from(file.data, "base64"), read.name).catch(() => undefined);
  return stored ? { ...read, id: stored.id, kind: "file", mime: stored.mime, size: stored.size } : read;
}

function findChatImage(work: Work, { matter_id, attachment_id }: ImageRef): Attachment | undefined {
  if (!work.getMatter(matter_id)) return undefined;
  const attachments = work.store.listMatterEvents(matter_id).flatMap((event) => event.attachments ?? []);
  return attachments.find(({ id, kind }) => id === attachment_id && kind === "image");
}

function cleanLibraryTags(tags: readonly string[]): string[] {
  return [...new Set(tags.flatMap((tag) => cutText(singleSpaced(tag), TAG_CHARS) || []))].slice(0, MOST_TAGS);
}
