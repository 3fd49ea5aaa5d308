export { allocationTimezoneOf } from "./allocation-timezone.ts";
export {
  type AllocationBucket,
  allocationBucketOf,
  formatCredits,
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
  type ServiceMilestone,
  serviceMilestonesOk,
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
export { type TeamPricing, teamPricingProblem, type TeamTier, teamTierOf } from "./team-pricing.ts";
