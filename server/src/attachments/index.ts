// What other features may import, besides `feature.ts`.
export { readDocuments } from "./reading/read-documents.ts";
export { readSheets } from "./reading/read-sheets.ts";
export { attachmentExcerpt, attachmentRefIn, noSuchAttachment } from "./texts/excerpt.ts";
export {
  attachmentBlocks,
  attachmentRef,
  attachmentsInline,
  attachmentsStub,
  type FileText,
  parseAttachmentRef,
  shownName,
} from "./texts/file-text.ts";
export { attachmentGist } from "./texts/gist.ts";
export { contextAttachment } from "./texts/quoted-card.ts";
export { READ_ATTACHMENT } from "./texts/read-attachment-tool.ts";
