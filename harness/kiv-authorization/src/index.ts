export { AuthorizationDeclinedError, AuthorizationError } from "./authorization-errors.ts";
export type {
  AuthorizationDialogue,
  AuthorizationFlow,
  AuthorizationMethod,
  AuthorizationNotice,
  AuthorizationPrompt,
  AuthorizationSession,
  AuthorizationSettlement,
} from "./authorization-flow.ts";
export {
  AuthorizationService,
  AuthorizationService as default,
  type AuthorizeOptions,
} from "./authorization-service.ts";
