// What other features may import, besides `feature.ts`.
export {
  type AttachmentBytes,
  type ChatImageDeps,
  chatImageReaderOf,
  declineChatImage,
  keepFileOriginal,
  saveChatImage,
} from "./chat-images/index.ts";
