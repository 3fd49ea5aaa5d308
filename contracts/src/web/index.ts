export {
  badBrowserScope,
  CHANNEL_DOMAINS,
  CHANNEL_REF_PREFIX,
  DOMAIN_CHANNELS,
  type DomainChannel,
  expandChannelRefs,
} from "./browser-scope.ts";
export { CANVAS_PAGE_CHARS, type CanvasPageKind, canvasPageKind } from "./canvas-pages.ts";
export {
  EXTENSION_USES,
  extensionFollowOf,
  type ExtensionNeed,
  extensionNeedOf,
  type ExtensionUse,
} from "./extension-needs.ts";
export { hostAllowed, siteLabelOf } from "./hosts.ts";
export { humanNext, readNext, type ReadNextInput, type ReadSubject } from "./read-next.ts";
export {
  clampRedditBrowserReadLimits,
  DEFAULT_REDDIT_BROWSER_READ_LIMITS,
  LOWERCASE_FIELDS,
  REDDIT_BROWSER_READ_LIMIT_BOUNDS,
  type RedditBrowserReadLimits,
  tidy,
  UPPERCASE_FIELDS,
} from "./read-queries.ts";
export type { ReadKind, ReadReason, ReadStep } from "./read-reasons.ts";
export {
  type ReadVerdict,
  readVerdict,
  type ReadVerdictExtra,
  type ReadVerdictReport,
  readVerdictReport,
  withMissingParts,
} from "./read-verdict.ts";
export { attemptsAllFailed, reasonOf } from "./route-attempts.ts";
export { isShopPageUrl, SHOP_PAGE_PATHS } from "./shop-pages.ts";
export {
  RINDLE_LADDER_TOOL,
  type RunToolSurface,
  runToolSurface,
  runToolSurfaceKey,
  type SurfaceRequest,
} from "./tool-surface.ts";
export { type PageSample, type ReadWall, readWallOf, SHORT_PAGE_CHARS, type WallKind } from "./walls.ts";
export { BROWSER_WRITE_GUARDS, type BrowserWriteGuard, browserWriteGuardOf } from "./write-guards.ts";
