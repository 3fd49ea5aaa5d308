import type { Route } from "@plenvaro/api";
import type { Brand } from "../assembly/brand.ts";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { cards } from "../cards/feature.ts";
import type { ChatImageDeps } from "../knowledge/index.ts";
import { knowledgeImports } from "../knowledge/imports/feature.ts";
import { mail } from "../mail/feature.ts";
import { work } from "../work/feature.ts";
import { ask } from "../workstation/ask/feature.ts";
import type { Attachments } from "./attachments.ts";
import { withDocumentsNote } from "./documents-note-on-card.ts";
import type { PdfRenderer } from "./reading/read-attachment.ts";
import { READ_ATTACHMENT } from "./texts/read-attachment-tool.ts";

/** What `server.shared(attachments)` gives. Later features fill it in their `start`. */
export interface AttachmentSlots {
  /** Without it a scanned PDF isn't read. */
  renderPdf?: PdfRenderer;
  /** Into the brand's asset library. Without it an image of a conversation can't be saved there. */
  saveAsset?(brand: Brand, asset: Parameters<ChatImageDeps["save"]>[0]): Promise<string>;
}

/** The files that people attach in conversations and customers to their mail: stored, and read for agents. */
export const attachments: Feature<Attachments, AttachmentSlots> = defineFeature<Attachments, AttachmentSlots>({
  name: "attachments",
  start(server): AttachmentSlots {
    // The brand that an earlier feature hands in knows only that feature's files.
    const of = ({ id }: Pick<Brand, "id">): Promise<Attachments> => server.brands.forWorkspace(id).use(attachments);
    server.shared(work).attach = async (brand, ...sent) => (await of(brand)).attach(...sent);
    server.shared(ask).inlineAttachments = (brand) => async (request) => (await of(brand)).inline(request);
    server.shared(knowledgeImports).chatAttachment = async (brand, matter_id, name) =>
      (await of(brand)).newestNamed(matter_id, name);
    server.shared(mail).readFiles = async (brand, record) => (await of(brand)).ofMail(record);
    server.shared(mail).fileOf = async (brand, matter_id, id) => (await of(brand)).file(matter_id, id);
    server.shared(cards).wrapBus((bus) => ({
      ...bus,
      create: async (input) => bus.create(await withDocumentsNote(input, () => of({ id: input.workspace_id }))),
    }));
    return {};
  },
  async install(brand): Promise<Attachments> {
    return (await import("./attachments.ts")).createAttachments(brand, brand.server.shared(attachments));
  },
  paths: ["/v1/matters/:id/attachments"],
  async routes(moduleOf): Promise<Route[]> {
    const { conversationFileRoutes, conversationImageRoutes } =
      await import("@plenvaro/api/routes/work/conversation-images");
    return [
      ...conversationImageRoutes(async (actor) => (await moduleOf(actor)).images),
      ...conversationFileRoutes(async (actor) => (await moduleOf(actor)).files),
    ];
  },
  tools: { read_attachment: async (module, call) => module.readForRun(call) },
  offers: {
    read_attachment: {
      isFor: () => true,
      definition: READ_ATTACHMENT,
    },
  },
  runs: {
    context: (module, run) => module.forRun(run),
    draftFiles: (module, matter_id, refs) => module.draftFiles(matter_id, refs),
  },
  assistant: {
    documents: (brand) => ({
      read: async (name, bytes) => (await brand.use(attachments)).readForAssistant(name, bytes),
    }),
  },
});
