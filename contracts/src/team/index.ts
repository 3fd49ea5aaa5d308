export { DEFAULT_WORKSPACE_POLICY, type WorkspacePolicy } from "./workspace-policy.ts";
export { baseRoleId } from "./base-role-id.ts";
export {
  DESIGN_DUTIES,
  DESIGN_ROLE_IDS,
  type DesignDuty,
  designDutyForSource,
  designDutyOfRole,
  designDutySpec,
} from "./design-duties.ts";
export {
  CAPABILITY_NEEDS,
  type CapabilityNeeds,
  type CapabilityProblem,
  dutyCapabilityProblems,
  type DutyFacts,
} from "./duty-capabilities.ts";
export { type MemberPresence, type OwnerRouting, type OwnerRoutingInput, routeToOwners } from "./owner-routing.ts";
export {
  applyInboxShowPatch,
  DEFAULT_INBOX_SHOW_PREFS,
  DEFAULT_NOTIFICATION_PREFS,
  INBOX_SHOW_MAX_POSITIONS,
  INBOX_SHOW_SOURCES,
  type InboxShowPatch,
  type InboxShowPrefs,
  type InboxShowSource,
  NOTIFICATION_CATEGORIES,
  type NotificationCategory,
  type NotificationPrefs,
  resolveInboxShowPrefs,
  resolveNotificationPrefs,
} from "./preferences.ts";
export {
  DEFAULT_STOREFRONT_PLATFORM,
  STOREFRONT_PLATFORMS,
  type StorefrontPlatform,
  storefrontPlatformOf,
  storefrontUnsupportedNote,
} from "./storefront-platforms.ts";
export { replyReportNoun, type ReportNoun, splitTaskText } from "./titles.ts";
