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
export { queryChoice, queryLimit, queryList, queryText, queryTime } from "./gateway/query-values.ts";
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
export {
  type BrandRow,
  type BrandSession,
  type CompanyDetails,
  type MemberRow,
  organizationRoutes,
  type OrganizationsPort,
  type OrganizationView,
} from "./routes/organizations.ts";
export { roleRoutes, type RolesPort, type RoleView } from "./routes/roles.ts";
export type { ApprovalsPort, CardView, PastCardsQuery, QueueQuery } from "./routes/cards/approvals-port.ts";
export { approvalRoutes } from "./routes/cards/approvals.ts";
export { type CardExpiryPort, cardExpiryRoutes, type CardExpiryView } from "./routes/cards/card-expiry.ts";
export type { CardCaller, Page, PageQuery } from "./routes/cards/card-requests.ts";
export { changeRoutes, type ChangesPort } from "./routes/cards/changes.ts";
export { type EventStream, isEventStreamUpgrade, mountEventStream } from "./stream/mount-event-stream.ts";
export {
  type ControlFrame,
  type StreamOptions,
  type SummaryFrame,
  WS_BEARER_PREFIX,
  WS_SUBPROTOCOL,
} from "./stream/protocol.ts";
export type { DefaultsInput, ImageDefaultInput, SourceInput } from "./routes/models/model-inputs.ts";
export type {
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
export {
  type DefaultFallback,
  type SignInView,
  type SubscriptionModel,
  type SubscriptionPort,
  subscriptionRoutes,
  type SubscriptionView,
} from "./routes/models/subscription.ts";
export { modelRoutes } from "./routes/models/models.ts";
export { type MatterOpening, matterRoutes, type MattersPort, type MattersQuery } from "./routes/matters.ts";
export type {
  AssistantPort,
  AssistantState,
  ChatFacts,
  ChatImage,
  HandOff,
  PositionTarget,
  SaidInput,
  TurnInput,
  UploadedFile,
} from "./routes/assistant/assistant-port.ts";
export { assistantRoutes, fanoutRoutes } from "./routes/assistant/assistant.ts";
export type {
  AssistantMemory,
  AttachmentView,
  ChatMessageView,
  ChatSessionView,
  DispatchView,
  FanoutPlan,
  FanoutSummary,
  InboundNote,
  ProgressReport,
  TopicView,
  TurnFrame,
} from "./routes/assistant/chat-views.ts";
export {
  type LiveRunView,
  runLimitRoutes,
  type RunLimitsPort,
  runRoutes,
  type RunsPort,
  type RunStep,
  type RunTimeLimits,
} from "./routes/runs.ts";
export { autoMemoryRoutes } from "./routes/memory/auto-memory.ts";
export type { LayerName, LayerView, MemoryPort } from "./routes/memory/memory-port.ts";
export { memoryRoutes } from "./routes/memory/memory.ts";
