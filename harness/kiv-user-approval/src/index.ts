export {
  APPROVAL_POLICIES,
  type ApprovalPolicy,
  ApprovalService,
  ApprovalService as default,
} from "./approval-service.ts";
export { type ApprovalState, approvalStateDefinition } from "./approval-state.ts";
