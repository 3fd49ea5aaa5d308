export { type ComposeLink, socialComposeUrl } from "./compose-links.ts";
export {
  DOORBELL_CONFIRMATION_TTL_MS,
  DOORBELL_HEARTBEAT_MS,
  DOORBELL_MAIL_PROVIDERS,
  DOORBELL_MAILBOX_MODES,
  DOORBELL_SIGNAL_TTL_MS,
  DOORBELL_WS_PROTOCOL_VERSION,
  type DoorbellMailboxMode,
  type DoorbellMailProvider,
  normalizeDoorbellDomains,
} from "./doorbell.ts";
export { parseRedditCommentsUrl, type RedditCommentsAddress, redditPostUrlOf, sitePath } from "./reddit-addresses.ts";
export {
  type ConversationLine,
  inRedditConversation,
  redditPriorInConversation,
  type ThreadComment,
} from "./reddit-conversations.ts";
export { type RedditReplyTarget, redditTargetFromItem, type RedditWatchItemFacts } from "./reddit-targets.ts";
export {
  isPluginDeskCard,
  REDDIT_WRITE_FORM,
  REDDIT_WRITE_NOTICE_DAYS,
  redditWeekWindow,
  redditWriteNotices,
  type RedditWriteRow,
} from "./reddit-writes.ts";
export {
  isSocialDmReplyPayload,
  SOCIAL_DM_REPLY_FORM,
  SOCIAL_REPLY_IMAGE_ID,
  SOCIAL_REPLY_IMAGE_TYPES,
  type SocialDmReplyPayload,
  type SocialReplyImage,
  socialReplyImageLimit,
  socialReplyImagesOf,
  socialReplyNoImageSay,
} from "./replies.ts";
export {
  replyImagesReadbackNote,
  type RindleHandoffScene,
  rindleHandoffSceneOf,
  rindlePostPlatformOf,
  rindleReplyPlatformOf,
  type RindleWriteFacts,
  rindleWriteGone,
  type RindleWriteNext,
  rindleWriteNextRaw,
} from "./rindle-writes.ts";
export {
  type LinkPostReadback,
  linkPostReadbackNote,
  type VideoLink,
  videoLinkOf,
  withLink,
  withoutLink,
} from "./video-links.ts";
