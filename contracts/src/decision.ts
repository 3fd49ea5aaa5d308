import type { JsonValue } from "./json.ts";

export type DecisionAction = "approve" | "approve_edited" | "reject" | "defer";

/** Stands for the decider where no person decided. */
export const MANDATE_DECIDER = "mandate";

export interface ApprovalDecision {
  action: DecisionAction;
  /** The person who decided, or "mandate". */
  by: string;
  at: string;
  /** Where it was decided: "workstation", "extension", "batch". */
  via: string;
  reason?: string;
  edited_payload?: JsonValue;
  selected_option_id?: string;
  edit_diff?: { before: string; after: string };
  /** The decision went along with that of another card. */
  followed?: { leader_id: string };
}

/** What a person hands in to decide a card. */
export interface DecisionInput {
  decision_token: string;
  action: DecisionAction;
  via: string;
  reason?: string;
  edited_payload?: JsonValue;
  selected_option_id?: string;
  /** The person has seen what the outward check found, and sends it as it is. */
  confirm_outward?: boolean;
  followed?: { leader_id: string };
}

/** The right of one person to decide one version of a card, once. */
export interface DecisionToken {
  token: string;
  item_id: string;
  revision: number;
  snapshot_hash: string;
  person: string;
  issued_at: string;
  revoked: boolean;
  used?: DecisionTokenUse;
}

export interface DecisionTokenUse {
  at: string;
  by: string;
  action: DecisionAction;
}
