import type { InlineAttachmentsPort } from "@plenvaro/api/routes/shared/inline-attachments";
import type { ConversationFilesPort } from "@plenvaro/api/routes/work/conversation-images";
import type { MessageRecord } from "@plenvaro/channels/messages";
import type { Actor, JsonObject, JsonValue } from "@plenvaro/contracts";
import type { ContextItem, ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import type { ChatAttachment } from "@plenvaro/knowledge/imports";
import type { Attachment, MatterEvent } from "@plenvaro/work";
import type { Brand } from "../assembly/brand.ts";
import { mail } from "../mail/feature.ts";
import type { RunOpening } from "../runs/run-part.ts";
import { work as workFeature } from "../work/feature.ts";
import type { createMatterImages } from "../work/matter-images.ts";
import { openConversationFiles, type StoredFile } from "./conversation-files.ts";
import { matterImagesOf } from "./conversation-images.ts";
import type { AttachmentSlots } from "./feature.ts";
import { rawBytesOf, readMailFiles } from "./mail-files.ts";
import { attachToMatter, fileOfAttachment, type SentMedia } from "./matter-files.ts";
import { createReaders } from "./readers.ts";
import { attachmentIn, filesForRun, readForRun } from "./run-files.ts";
import { documentsNoteOf } from "./texts/documents-note.ts";
import { attachmentBlocks, type FileText } from "./texts/file-text.ts";

/** The files of one brand's conversations. Apart from the two ports it asks for nobody's rights. */
export interface Attachments {
  /** What a person does with the images of a matter. */
  images: ReturnType<typeof createMatterImages>;
  files: ConversationFilesPort;
  /** Stores and reads what a person sends along with their words. */
  attach(actor: Required<Actor>, words: { matter_id: string; said: string }, media: SentMedia): Promise<Attachment[]>;
  /** What a model gets of the things that a person sends along with a question. Nothing of it is kept. */
  inline: InlineAttachmentsPort;
  readForAssistant(name: string, bytes: Uint8Array): Promise<FileText>;
  /** Reads what a customer has attached, for the timeline of the matter that answers it. */
  ofMail(record: MessageRecord): Promise<Attachment[]>;
  /** The files of a customer's newest message as fenced text, for a prompt that answers it without a run. */
  inboundBlocks(matter_id: string): string[];
  /** Tells the person who decides on a reply which of the customer's documents were read. */
  documentsNote(matter_id: string): string | undefined;
  forRun(run: Pick<RunOpening, "matter" | "turns">): ContextItem[];
  readForRun(call: ToolCall): ToolResult;
  /** The files that a draft names, as they stand on its card. `missing` is the first that it can't carry. */
  draftFiles(matter_id: string, refs: readonly JsonValue[]): Promise<{ files: JsonObject[] } | { missing: string }>;
  /** Of a file that stands on the matter's timeline. */
  file(matter_id: string, attachment_id: string): Promise<StoredFile | undefined>;
  newestNamed(matter_id: string, name: string): ChatAttachment | undefined;
}

const MOST_KEPT_READINGS = 20;
const UNKNOWN_TYPE = "application/octet-stream";

export async function createAttachments(brand: Brand, slots: AttachmentSlots): Promise<Attachments> {
  const matters = await brand.use(workFeature);
  const { work } = matters;
  const store = openConversationFiles(brand.blobs, brand.id);
  const readers = createReaders(brand, slots);
  /** A mail that has to wait for its run is taken up again and again. */
  const mailReadings = new Map<string, Promise<Attachment[]>>();
  const images = matterImagesOf(brand, matters, store, slots);

  const attachmentsOf = (matter_id: string): Attachment[] =>
    work.store.listMatterEvents(matter_id).flatMap((event) => event.attachments ?? []);

  function newestInbound(matter_id: string): MatterEvent | undefined {
    const { timeline } = work.timelinePage(matter_id);
    return timeline.findLast(({ kind, actor }) => kind === "human_message" && actor.kind === "system");
  }

  async function file(matter_id: string, attachment_id: string): Promise<StoredFile | undefined> {
    const attachment = attachmentsOf(matter_id).find(({ id }) => id === attachment_id);
    if (!attachment) return undefined;
    const { name, mime = UNKNOWN_TYPE } = attachment;
    const stored = await store.get(matter_id, attachment_id);
    if (stored) return { ...stored, name };
    // A customer's files stay where their mail is kept.
    const bytes = attachment_id.startsWith("raw_") && rawBytesOf((await brand.use(mail)).raw, attachment_id);
    return bytes ? { name, mime, bytes } : undefined;
  }

  return {
    images,
    files: {
      saveImage: async (...image) => images.saveImage(...image),
      declineImage: async (...image) => images.declineImage(...image),
      file: async (actor, matter_id, attachment_id) => file(matters.requireVisible(actor, matter_id).id, attachment_id),
    },
    file,
    attach: (actor, words, media) => attachToMatter({ work, store, readers }, actor, words, media),

    async inline({ images: pictures, files, ...asking }) {
      const reader = asking.assignment_id === undefined ? readerOf(brand) : matters.actingUnder(asking);
      const read = await Promise.all(files.map((one) => readers.fileOf(reader, one)));
      const documents = read.map((one) => ({ name: one.name, text: attachmentBlocks([one]).join("") }));
      return { images: pictures, documents };
    },

    readForAssistant: (name, bytes) => readers.bytesOf(readerOf(brand), name, bytes),

    async ofMail(record) {
      if (record.attachments.every(({ inline }) => inline)) return [];
      const known = mailReadings.get(record.id);
      if (known) return known;
      const { raw } = await brand.use(mail);
      const reading = readMailFiles({ raw, readers, actor: readerOf(brand) }, record);
      mailReadings.set(record.id, reading);
      // One that failed is tried again with the mail.
      reading.catch(() => mailReadings.delete(record.id));
      for (const id of mailReadings.keys()) if (mailReadings.size > MOST_KEPT_READINGS) mailReadings.delete(id);
      return reading;
    },

    inboundBlocks(matter_id) {
      const files = newestInbound(matter_id)?.attachments ?? [];
      return attachmentBlocks(files.map(fileOfAttachment));
    },

    documentsNote(matter_id) {
      const files = newestInbound(matter_id)?.attachments?.filter(({ kind }) => kind === "file") ?? [];
      return documentsNoteOf(files.map((one) => ({ ...fileOfAttachment(one), note: one.unreadable })));
    },

    forRun: (run) => filesForRun(work, run),
    readForRun: (call) => readForRun(work, call),

    async draftFiles(matter_id, refs) {
      const files: JsonObject[] = [];
      for (const ref of refs) {
        // An image is shown to the agent under its own id.
        const named =
          typeof ref === "string"
            ? (attachmentIn(work, matter_id, ref) ?? attachmentsOf(matter_id).find(({ id }) => id === ref))
            : undefined;
        // Only what a person of the brand has attached. A customer's own files are not sent around.
        const stored = named && (await store.get(matter_id, named.id));
        if (!named || !stored) return { missing: typeof ref === "string" ? ref : JSON.stringify(ref) };
        files.push({ id: named.id, name: named.name, mime: stored.mime, size: stored.bytes.length });
      }
      return { files };
    },

    newestNamed(matter_id, name) {
      const found = attachmentsOf(matter_id).findLast((one) => one.name === name);
      if (!found) return undefined;
      const { text, unreadable } = found;
      return { name, ...(text && { text }), ...(unreadable && { unreadable }) };
    },
  };
}

/** For whom the brand's model reads what nobody in particular has asked about. */
function readerOf(brand: Brand): Required<Actor> | undefined {
  const anchor = brand.anchor();
  if (!anchor) return undefined;
  const { id: assignment_id, role_id } = anchor.assignment;
  return { workspace_id: brand.id, person_id: anchor.person_id, assignment_id, role_id };
}
