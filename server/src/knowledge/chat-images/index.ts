// For the feature that stores a conversation's attachments.
export { type ChatImageNote, type ChatImageReader, chatImageReaderOf } from "./image-notes.ts";
export {
  type AttachmentBytes,
  type ChatImageDeps,
  declineChatImage,
  keepFileOriginal,
  saveChatImage,
} from "./keeping.ts";
