import type { JsonValue } from "@plenvaro/contracts";
import type { Handoff } from "./handoff.ts";

export type Horizon = "today" | "week" | "backlog";

export type TodoStatus = "open" | "doing" | "blocked" | "done";

export const UNFINISHED: readonly TodoStatus[] = ["open", "doing", "blocked"];

/** The owner of a todo that waits in the claim pool. No person's id looks like it. */
export const UNCLAIMED_OWNER = "@unclaimed";

export interface Period {
  start: string;
  end: string;
}

export interface Todo {
  id: string;
  workspace_id: string;
  title: string;
  /** A person, or `UNCLAIMED_OWNER`. */
  owner: string;
  note?: string;
  /** The assignment that it belongs to. */
  position_id?: string;
  goal_id?: string;
  /** The longer todo that it was split from. */
  parent_id?: string;
  matter_id?: string;
  /** Its maker's, and stored unchanged. */
  anchor?: JsonValue;
  due?: string;
  scheduled?: Period;
  /** As it was last set. */
  horizon: Horizon;
  /** `updated_at` stands in when it is absent. */
  horizon_at?: string;
  status: TodoStatus;
  /** "plan", "card", or a word of the feature that made it. */
  source: string;
  origin?: { card_id?: string; inbox_item?: string; [member: string]: JsonValue | undefined };
  /** The cards that were raised for it. */
  cards: string[];
  delegate?: { assignment_id: string; run_id?: string; state: "running" | "done" | "cancelled" | "failed" };
  claim?: Claim;
  /** The latest one. */
  handoff?: Handoff;
  created_at: string;
  updated_at: string;
}

/** A todo's record in the claim pool. */
export interface Claim {
  state: "unclaimed" | "claimed" | "offered";
  /** Who works with the owner. */
  collaborators: string[];
  /** How often it went back to the pool. */
  recycled: number;
  pooled_at?: string;
  claimed_at?: string;
  claimed_by?: string;
  /** The work under way that it resembled when it was pooled. */
  similar_to?: string[];
  distinct_reason?: string;
  /** When somebody last changed the todo under the present claim. */
  active_at?: string;
  /** The idle reminder of the present claim. */
  reminded_at?: string;
  offered_to?: string;
  offered_by?: string;
  offered_at?: string;
}

/** A todo without a record is simply its owner's. */
export function claimOf({ claim }: Pick<Todo, "claim">): Claim {
  return claim ?? { state: "claimed", collaborators: [], recycled: 0 };
}
