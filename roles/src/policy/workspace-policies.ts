/*
 * Keeps one policy record per workspace and answers with a default, built on demand and not
 * stored, where there is none.
 */
import { DEFAULT_WORKSPACE_POLICY, type WorkspacePolicy } from "@plenvaro/contracts/team";
import type { Store } from "@plenvaro/core";

export interface WorkspacePolicies {
  /** The default for a brand that has set none. */
  get(workspace_id: string): WorkspacePolicy;
  put(policy: WorkspacePolicy): void;
}

export function createWorkspacePolicies(store: Store): WorkspacePolicies {
  const records = store.records("workspace_policies", (_: { id: string; policy: WorkspacePolicy }) => ({}));
  return {
    get: (workspace_id) => records.get(workspace_id)?.policy ?? DEFAULT_WORKSPACE_POLICY(workspace_id),
    // The workspace id doubles as the record id, so get needs no other key.
    put: (policy) => records.put({ id: policy.workspace_id, policy }),
  };
}
