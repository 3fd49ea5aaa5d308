export { allocationTimezoneOf } from "./allocation-timezone.ts";
export {
  type AllocationBucket,
  allocationBucketOf,
  formatCredits,
  catalogCreditsFor,
  isPricingCatalog,
  type PricingBlock,
  pricingBlockOf,
  type PricingCatalog,
  roundCredits,
} from "./credits.ts";
export {
  clampDataCreditCaps,
  DATA_CREDIT_CAP_BOUNDS,
  dataActionCapText,
  type DataCreditCaps,
  dataDayCapText,
  dataInsufficientText,
  DEFAULT_DATA_CREDIT_CAPS,
} from "./data-credit-caps.ts";
export {
  type DataCapability,
  dataCapabilityIds,
  dataCapabilitySpec,
  dataEstimateLine,
  type DataInputField,
  DATA_TASK_TERMINAL_STATUSES,
  dataSpentLine,
  YOUTUBE_CHANNEL_EMAIL_CAPABILITY,
} from "./data-tasks.ts";
export {
  buildHostedEnv,
  HOSTED_DATA_DIR,
  HOSTED_ENV,
  HOSTED_MAX_TENANTS_PER_CONTAINER,
  HOSTED_PORT,
  type HostedConfig,
  type HostedEnvResult,
  hostedRelayEndpoint,
  type HostedSpec,
  type HostedTenant,
  parseHostedEnv,
} from "./hosted-env.ts";
export {
  normalizeServiceRequirements,
  type PaidService,
  type RequirementAnswer,
  type RequirementsResult,
  SERVICE_ATTACHMENT_LIMITS,
  serviceAttachmentName,
  serviceCardSnapshot,
  type ServiceCardSnapshot,
  type ServiceMenuItem,
  type ServiceMilestone,
  serviceMilestonesOk,
  type ServicePromise,
  type ServiceQuestion,
  serviceStartCredits,
} from "./paid-service.ts";
export { CLOUD_PASSWORD_MIN, passwordStrength } from "./password-strength.ts";
export { serviceIntentScore } from "./service-intent.ts";
export {
  matchServices,
  SERVICE_MATCH_THRESHOLD,
  serviceForBlocker,
  type ServiceMatch,
  SERVICES_PER_POSITION,
  servicesForPosition,
} from "./service-matching.ts";
export {
  SERVICE_LEDGER_CAPABILITIES,
  SERVICE_ORDER_DEFAULTS,
  SERVICE_ORDER_TERMINAL_STATUSES,
  serviceMilestoneCredits,
  serviceOrderActions,
  type ServiceOrderStatus,
  type ServiceOrderParty,
  serviceOrderTransition,
} from "./service-orders.ts";
export { CLOUD_OTP_LENGTH, CLOUD_OTP_TTL_SECONDS, LEGAL_TERMS_VERSION } from "./sign-in.ts";
export { type TeamPricing, teamPricingProblem, type TeamTier, teamTierOf } from "./team-pricing.ts";
