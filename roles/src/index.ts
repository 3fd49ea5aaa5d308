export type {
  Assignment,
  AssignmentFilter,
  AssignmentInput,
  AutomationState,
  MandateOverrides,
  RangeRef,
} from "./assignments/assignment.ts";
export type { Assignments } from "./assignments/assignments.ts";
export type { EffectiveAction, EffectiveConfig } from "./assignments/effective-config.ts";
export { loadBundledRoles, MEMBER_ROLE_ID, OWNER_ROLE_ID } from "./documents/bundled-roles.ts";
export type {
  AutomationSpec,
  LocalizedText,
  Persona,
  RoleAction,
  RoleDefinition,
  RouteTo,
  Scope,
  ScopeRange,
} from "./documents/role-definition.ts";
export { roleFromDocument } from "./documents/role-from-document.ts";
export { ROLES_MIGRATIONS } from "./migrations.ts";
export type { AccessRequest } from "./policy/policy-engine.ts";
export { RoleError, type RoleErrorCode, RoleSchemaError } from "./role-error.ts";
export { createRoleStore, type RoleStore, type RoleStoreOptions } from "./role-store.ts";
