export type { SessionTitleConfig } from "./config.ts";
export {
  SessionTitleProviderId,
  type TitleProvider,
  type TitleRequest,
  type TitleResult,
  type TitleRoute,
} from "./provider.ts";
export {
  SessionTitleInvalidError,
  SessionTitleService,
  SessionTitleService as default,
} from "./session-title-service.ts";
export { normalizeSessionTitle, truncateTitleUtf8 } from "./title-text.ts";
export { sessionTitleUserMessageOf, type TitleMessage } from "./user-messages.ts";
