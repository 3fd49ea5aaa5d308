// Every start loads what this file exports, other than types. So a feature's route modules are not added here: it
// imports them as "@plenvaro/api/routes/…" when they are needed.
export { readVisibleEvents, type VisibleEventsQuery } from "./events/visible-events.ts";
export { ApiError, type ApiErrorCode, type ApiErrorOptions, normalizeError } from "./gateway/api-error.ts";
export { createGateway, type GatewayApp, type GatewaySetup } from "./gateway/create-gateway.ts";
export { ok } from "./gateway/envelopes.ts";
export type { ActivityView, GatewayDeps, GatewayOptions, ReconcileView, RolePort } from "./gateway/gateway-deps.ts";
export {
  holdsOwnerRole,
  READ_OWN_CARDS,
  refuseRuntimeToken,
  requireBrandOwner,
  requireServerOwner,
} from "./gateway/guards.ts";
export { placeOf, queryChoice, queryLimit, queryList, queryText, queryTime } from "./gateway/query-values.ts";
export { remoteAssistRuleOf, remoteAssistVerdict } from "./gateway/remote-assist.ts";
export { body } from "./gateway/request-body.ts";
export { assignmentOf, type GatewayEnv, param, principalOf, resolveActor } from "./gateway/request-context.ts";
export { collectRoutes } from "./gateway/route-table.ts";
export {
  type AuthzRequirement,
  route,
  type Route,
  type RouteContext,
  type RouteDeclaration,
  type RouteHandler,
  type RouteParameter,
} from "./gateway/route.ts";
export { readCookie, SESSION_COOKIE, setSessionCookie } from "./gateway/session-cookie.ts";
export { createAsyncTraceScope, newTraceId, type TraceScope } from "./gateway/trace-scope.ts";
export {
  IDEMPOTENCY_FILE,
  IDEMPOTENCY_MIGRATIONS,
  type IdempotencyStore,
  SqliteIdempotencyStore,
} from "./idempotency/idempotency-store.ts";
export { IdempotentRequests } from "./idempotency/idempotent-requests.ts";
export { DEFAULT_LOGIN_TTL, DEFAULT_SESSION_TTL, type IssuedToken } from "./identity/credentials.ts";
export { createSqliteIdentity, type IdentityOptions, type IdentityService } from "./identity/identity-service.ts";
export { IDENTITY_FILE, IDENTITY_MIGRATIONS } from "./identity/migrations.ts";
export type { OrganizationPatch } from "./identity/organizations.ts";
export {
  brandNameOf,
  type Invitation,
  type Membership,
  type Organization,
  type OrganizationMember,
  type OrganizationRole,
  type Person,
  type Principal,
  type TokenKind,
  type Workspace,
} from "./identity/records.ts";
export type {
  BrandRow,
  BrandSession,
  CompanyDetails,
  MemberRow,
  OrganizationsPort,
  OrganizationView,
  NewCompany,
} from "./routes/organizations.ts";
export type { RolesPort, RoleView } from "./routes/roles.ts";
export type {
  ApprovalsPort,
  BatchEntryResult,
  CardHistory,
  CardView,
  FollowedCards,
  PastCardsQuery,
  QueueQuery,
} from "./routes/cards/approvals-port.ts";
export type { CardExpiryPort, CardExpiryView } from "./routes/cards/card-expiry.ts";
export type { CardCaller, Page, PageQuery } from "./routes/cards/card-requests.ts";
export type { ChangesPort } from "./routes/cards/changes.ts";
export { healthRoutes } from "./routes/health.ts";
export { type EventStream, isEventStreamUpgrade, mountEventStream } from "./stream/mount-event-stream.ts";
export {
  type ControlFrame,
  parseSubprotocols,
  type StreamOptions,
  type SummaryFrame,
  WS_BEARER_PREFIX,
  WS_SUBPROTOCOL,
} from "./stream/protocol.ts";
export type { DefaultsInput, ImageDefaultInput, SourceInput } from "./routes/models/model-inputs.ts";
export type {
  CreditRate,
  DefaultsView,
  EnabledModelsView,
  ImageUse,
  ModelBudgetView,
  ModelChoice,
  ModelsPort,
  ModelSwap,
  PriceCatalogView,
  SourceTestView,
  SourceView,
  ThinkingOptions,
  UsageGrouping,
  UsageQuery,
  UsageReport,
  UsageSums,
  VisionStatus,
} from "./routes/models/models-port.ts";
export type {
  DefaultFallback,
  SignInView,
  SubscriptionModel,
  SubscriptionPort,
  SubscriptionView,
} from "./routes/models/subscription.ts";
export type { MatterOpening, MattersPort, MattersQuery, MatterWords } from "./routes/matters.ts";
export type {
  AssistantPort,
  AssistantState,
  ChatFacts,
  ChatImage,
  HandOff,
  PositionTarget,
  QuotedCard,
  SaidInput,
  TurnInput,
  UploadedFile,
} from "./routes/assistant/assistant-port.ts";
export type {
  AssistantMemory,
  AttachmentView,
  ChatMessageView,
  ChatSessionView,
  DispatchView,
  FanoutItemView,
  FanoutPick,
  FanoutPlan,
  FanoutSummary,
  InboundNote,
  ProgressReport,
  TopicView,
  TurnFrame,
} from "./routes/assistant/chat-views.ts";
export type { LiveRunView, RunLimitsPort, RunsPort, RunStep, RunTimeLimits } from "./routes/runs.ts";
export type { ImportsPort, ImportView } from "./routes/knowledge/imports-port.ts";
export type { FactCardsPort, FactCardView, IntakePort } from "./routes/knowledge/knowledge-port.ts";
export type { LayerName, LayerView, MemoryOriginView, MemoryPort } from "./routes/memory/memory-port.ts";
export type { OrgDuplicateHit } from "./routes/org/guard-org-similar.ts";
export type { EnglishFormInput, PlanInput, ProfileInput, SuggestInput } from "./routes/onboarding/onboarding-inputs.ts";
export type { AssignInput } from "./routes/org/org-assignments.ts";
export type {
  AssignmentView,
  AutomationView,
  HolderView,
  PositionView,
  ProductLineView,
  RangeGroupView,
  RangeOption,
  RoleDetailView,
} from "./routes/org/org-views.ts";
export type { DuplicateAck, NewProductLine, NewRangeGroup, OrgDuplicateQuery } from "./routes/org/range-inputs.ts";
export type { ArchiveFilter, ArchiveItem, ArchivePort } from "./routes/work/archive.ts";
export type { ColleagueRow, HandoffLists, HandoffsPort, UsageRow, WorkExport } from "./routes/work/handoffs.ts";
export type { MatterChangesPort } from "./routes/work/matter-changes.ts";
export type { CalendarLayer, HomeView, NewGoal, PlanningPort } from "./routes/work/planning-port.ts";
export type { WorkPreferencesPort, WorkSettings } from "./routes/work/preferences.ts";
export type { TodosPort } from "./routes/work/todos.ts";
export { expiryAfter, hasExpired, hashOfToken, isSameSecret, newId } from "./identity/secrets.ts";
export type { AcceptedView, InvitationRequest, InvitationsPort, InvitationView } from "./routes/people/invitations.ts";
export type { JoinLeft, JoinsPort, JoinView } from "./routes/people/joins.ts";
export type { Departure, MembersPort, MemberView, PersonalConnection } from "./routes/people/members.ts";
export type {
  Application,
  ClaimAnswer,
  InviteCodeView,
  LocalPeer,
  MembershipRequestBody,
  MembershipRequestView,
  MembershipsPort,
  PeerDoor,
  RequestStatus,
} from "./routes/people/memberships-port.ts";
export type {
  ArchivedSkillRow,
  OffboardingPort,
  OffboardReport,
  OffboardRequest,
  OffboardStep,
} from "./routes/people/offboarding.ts";
export type { PolicyChange, PolicyPort, PolicyProposalView, PolicyView } from "./routes/people/policy.ts";
export type { PersonasPort } from "./routes/positions/personas.ts";
export type {
  BoardRow,
  HeldDuty,
  HeldPosition,
  MatterPhase,
  MovedMatter,
  OpenedMatter,
  PositionSummary,
  ScopeSummary,
} from "./routes/positions/position-views.ts";
export type { MatterMove, PositionOpening, PositionsPort } from "./routes/positions/positions.ts";
export type { CompanyFactsPort, FactSaved } from "./routes/company/company-facts.ts";
export type { CompanyInvitation, CompanyMembersPort } from "./routes/company/company-members.ts";
export type { CompanyModePort, CompanyModeSetup } from "./routes/company/company-mode.ts";
export type { DuplicateDecision, DuplicatePairsPort } from "./routes/company/duplicate-pairs.ts";
export type { GrossMargin, GrossMarginEntry, GrossMarginsPort } from "./routes/company/gross-margins.ts";
export type { PeerOffersPort, PeerOfferView } from "./routes/company/peer-offers.ts";
export type { AskedView, PersonRow, SecretaryPort } from "./routes/secretary.ts";
export { inboxTeamOf, type TeamInboxPort } from "./routes/workstation/inbox-team.ts";
export type {
  CardQueue,
  CardRow,
  DeskCaller,
  DeskPosition,
  DeskSummary,
  FoldedDecision,
  HomeTiles,
  Inbox,
  InboxCardEntry,
  Instructed,
  Instruction,
  MailRow,
  TailoredOntology,
  WorkstationPort,
} from "./routes/workstation/workstation-port.ts";
export type { CatalogEntry, CatalogPort } from "./routes/shared/catalog.ts";
export type {
  AddedBlock,
  DraftedReport,
  ListedReport,
  ReportFilter,
  ReportPin,
  ReportRequest,
  ReportsPort,
  SnapshotEntry,
  TeamSummary,
} from "./routes/reports/reports-port.ts";
export type { BackupAnswer, BackupPort } from "./routes/upkeep/backup.ts";
export type {
  BrandExportResult,
  BrandImportInput,
  BrandImportResult,
  BrandMigrationPort,
  BrandMoveJob,
  BrandMoveSize,
  BrandPackagesView,
  BrandPart,
} from "./routes/upkeep/brand-move-port.ts";
