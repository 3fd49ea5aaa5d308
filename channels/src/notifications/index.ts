export { dkimPassFor, type MailHeaders } from "./authentication.ts";
export { extractForwardingConfirmation, type ForwardingConfirmation, type ReceivedMail } from "./forwarding.ts";
export { DOORBELL_MIME_MAX_BYTES, type NotificationMail, parseRawDoorbellMime } from "./mime.ts";
export { type NoticePlatform, type PostRef, postRefOfUrl, socialNoticePlatformZh } from "./platforms.ts";
export {
  type NoticeKind,
  SOCIAL_NOTICE_LABEL,
  type SocialNotice,
  socialNoticeOf,
  verifyDoorbellSource,
} from "./social-notice.ts";
