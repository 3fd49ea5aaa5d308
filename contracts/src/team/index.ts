export { DEFAULT_WORKSPACE_POLICY, type WorkspacePolicy } from "./workspace-policy.ts";
export { baseRoleId } from "./base-role-id.ts";
