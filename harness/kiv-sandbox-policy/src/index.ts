export { additionalRoot } from "./additional-root.ts";
export { escalationHintMarker, matchesSignature, sandboxDenialMarker } from "./denial.ts";
export {
  type EscalationArguments,
  escalationDisplayReason,
  type EscalationReason,
  validateEscalationArgs,
} from "./escalation.ts";
export { isLexicallyUnder, isPathUnder } from "./path-containment.ts";
export { physicalPath } from "./root-places.ts";
export { classifyRunnerFailure, isRunnerSpawnFailure, type RunnerFailureRule } from "./runner-failure.ts";
export {
  SandboxEscalationError,
  SandboxInvalidRootError,
  SandboxPreparationError,
  SandboxUnavailableError,
} from "./sandbox-errors.ts";
export { isSandboxMode, SANDBOX_MODES, type SandboxMode, widerSandboxModes } from "./sandbox-mode.ts";
export {
  renderPolicyContext,
  resolveAdditionalWritableRoots,
  type SandboxPolicy,
  writableRootsOf,
} from "./sandbox-policy.ts";
export { type PolicyRequest, SandboxPolicyService, SandboxPolicyService as default } from "./sandbox-policy-service.ts";
