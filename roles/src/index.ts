// Every start of the server loads what this file exports, other than types. What only some features need has an export
// of its own, by subject.
export type {
  Assignment,
  AssignmentFilter,
  AssignmentInput,
  AssignmentPatch,
  AutomationState,
  MandateOverrides,
} from "./assignments/assignment.ts";
export type { Assignments, Reconfirmation } from "./assignments/assignments.ts";
export type { EffectiveAction, EffectiveConfig } from "./assignments/effective-config.ts";
export {
  type AutopilotEntry,
  type AutopilotOutcome,
  autopilotOutcomeOf,
  type AutopilotRule,
  type AutopilotVerdict,
  evaluateAutopilot,
} from "./automation/autopilot.ts";
export { adoptionLowerBound, type DecisionOutcome, type PromotionSuggestion } from "./automation/levels.ts";
export {
  BUNDLED_ROLES,
  bundledPosition,
  bundledPositionOfRole,
  dutiesWith,
  dutyHas,
  loadBundledPositions,
  loadBundledRoles,
  type RoleSource,
  SUPERSEDED_POSITION_IDS,
} from "./documents/bundled-roles.ts";
export {
  capabilitiesOf,
  derivedCapabilitiesOf,
  dutyPanelProblems,
  type WebLimits,
  webOf,
} from "./documents/capabilities.ts";
export type { ContentFile, PositionContent, RoleContent } from "./documents/content-files.ts";
export { majorUpgradePath, ROLE_MAJOR_UPGRADES, type RoleMajorUpgrade } from "./documents/major-upgrades.ts";
export type { PositionDuty, PositionTemplate } from "./documents/position.ts";
export type {
  AutomationSpec,
  Grounding,
  LocalizedText,
  Persona,
  QuickPrompt,
  RoleAction,
  RoleDefinition,
  RouteTo,
  Scope,
  ScopeRange,
  TaskExample,
} from "./documents/role-definition.ts";
export {
  ASSISTANT_POSITION_ID,
  isDutyOf,
  isWorkspaceBaseRole,
  MEMBER_ROLE_ID,
  OWNER_POSITION_ID,
  OWNER_ROLE_ID,
  resolveRoleId,
  WORKSPACE_BASE_ROLES,
} from "./documents/role-ids.ts";
export { ROLES_MIGRATIONS } from "./migrations.ts";
export type { GeneratedPersonaEn } from "./personas/generated-english.ts";
export type { PersonaOverride, PersonaSectionChanges, PersonaView } from "./personas/persona-override.ts";
export type { PersonaLanguage, PersonaSubject } from "./personas/persona-text.ts";
export type { BrandContext, PersonaSectionsInput } from "./personas/run-sections.ts";
export { assertOnlyTightens, mandateInForce, tighterOrEqual } from "./policy/mandates.ts";
export type { AccessRequest } from "./policy/policy-engine.ts";
export {
  PRODUCT_LINE_PARENT_KINDS,
  type ProductLineInput,
  type ProductLinePatch,
  type ProductLines,
} from "./ranges/product-lines.ts";
export {
  productLineMatches,
  type ProductLineRule,
  type ProductTarget,
  rangeTargetOfProduct,
  shopifyLineQuery,
} from "./ranges/product-rule.ts";
export type { RangeExpansion, RangeGroupInput, RangeGroupPatch, RangeGroups } from "./ranges/range-groups.ts";
export { type ProductLine, type RangeGroup, resolveChain } from "./ranges/range-records.ts";
export { distinctRanges, rangeCoversRef, rangeKey, type RangeRef } from "./ranges/range.ts";
export { type RangeVerdict, targetInRange } from "./ranges/target-in-range.ts";
export { RoleError, type RoleErrorCode, RoleSchemaError } from "./role-error.ts";
export { createRoleStore, type RoleStore, type RoleStoreOptions, type StaleMajor } from "./role-store.ts";
export type { EntryIntent } from "./routing/entry-intent.ts";
export type { EntryCompletion, EntryKind } from "./routing/entry-kind.ts";
export type { FanoutNoteCard, FanoutNoteContext } from "./routing/fanout-note.ts";
export type { FanoutDraft, FanoutItem, FanoutPosition, MeetingDraft } from "./routing/fanout.ts";
export type { RouteCandidate, RouteResult } from "./routing/route-result.ts";
export type { RouteProfile, RouteScore, RouteTerm } from "./routing/route-terms.ts";
export {
  createScopeManagerRouter,
  returnOnDowngrade,
  type ScopeManagerAnswer,
  type ScopeManagerQuery,
  type ScopeManagerRouter,
  type ScopeManagerRouterOptions,
} from "./supervision/recipient-router.ts";
export {
  positionOfRole,
  resolveScopeManager,
  scopeManagerReasonText,
  type ScopeManagerRoute,
  type SupervisedPosition,
} from "./supervision/scope-manager.ts";
