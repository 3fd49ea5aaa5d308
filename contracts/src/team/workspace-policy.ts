import type { JsonValue } from "../json.ts";
import type { Mandate } from "../mandate.ts";

/** What a brand has decided for all of its roles. */
export interface WorkspacePolicy {
  workspace_id: string;
  /** By action id: what overrules the role's own mandate. */
  mandates: Record<string, Partial<Mandate>>;
  /** By cap name: the bound of that cap in every action that has it. */
  global_caps: Record<string, JsonValue>;
  /** The actions whose proposer may not approve them. */
  separation_of_duties?: string[];
}

/** A new brand leaves every mandate as its role has it. */
export function DEFAULT_WORKSPACE_POLICY(workspace_id: string): WorkspacePolicy {
  return { workspace_id, mandates: {}, global_caps: {} };
}
