/*
 * Runs the rules of levels.ts on assignments looked up by id and stores the results. A counted
 * decision is written together with a mark for its card, while promote and demote go through save,
 * which also tells onStored. The methods share their names with the imported functions; inside
 * them a bare name still means the import.
 */
import type { RiskClass } from "@plenvaro/contracts";
import type { Clock, Store } from "@plenvaro/core";
import type { AssignmentRecords } from "../assignments/assignment-records.ts";
import type { Assignment } from "../assignments/assignment.ts";
import { assertLive, type Assignments } from "../assignments/assignments.ts";
import type { LoadedRoles } from "../documents/loaded-roles.ts";
import { RoleError } from "../role-error.ts";
import {
  demote,
  promote,
  recordDecision,
  suggestPromotion,
  type DecisionOutcome,
  type PromotionSuggestion,
} from "./levels.ts";

/** The automation state of stored assignments. */
export interface StoredLevels {
  /** With a `card_id`, a second call for that card counts nothing. Nor is anything counted after a revocation. */
  recordDecision(id: string, action_id: string, outcome: DecisionOutcome, once?: { card_id: string }): Assignment;
  /** The risk class is the action's own unless one is given. */
  suggestPromotion(id: string, action_id: string, risk_class?: RiskClass): PromotionSuggestion | undefined;
  /** Applies the promotion that is suggested now. Without one it is a conflict. */
  promote(id: string, action_id: string): Assignment;
  demote(id: string, action_id: string, reason: string): Assignment;
}

export interface StoredLevelsOptions {
  store: Store;
  clock: Clock;
  roles: LoadedRoles;
  records: AssignmentRecords;
  assignments: Assignments;
  onStored: (assignment: Assignment) => void;
}

export function createStoredLevels(options: StoredLevelsOptions): StoredLevels {
  const { store, clock, roles, records, assignments, onStored } = options;
  // One mark for each card already counted. The key is the card's id alone, without the assignment
  // or the action.
  const counted = store.records("counted_decisions", (_: { id: string }) => ({}));

  function save(assignment: Assignment): Assignment {
    // The record is written first, so onStored runs only once put has returned.
    records.put(assignment);
    onStored(assignment);
    return assignment;
  }

  function suggestion(id: string, action_id: string, risk_class?: RiskClass) {
    const assignment = assignments.require(id);
    const role = roles.require(assignment.role_id);
    // An action that the role doesn't have gets "high", which suggestPromotion turns down.
    const risk = risk_class ?? role.actions.find((action) => action.id === action_id)?.risk_class ?? "high";
    return suggestPromotion(assignment, role, action_id, risk);
  }

  return {
    recordDecision(id, action_id, outcome, once) {
      const assignment = assignments.require(id);
      const role = roles.require(assignment.role_id);
      if (!role.actions.some((action) => action.id === action_id)) {
        throw new RoleError("not_found", `role ${role.id} has no action ${action_id}`);
      }
      // Neither case is an error: the caller gets the assignment as it stands.
      if (assignment.revoked_at !== undefined || (once && counted.get(once.card_id))) return assignment;
      const next = recordDecision(assignment, action_id, outcome, clock);
      // Mark and count belong in one transaction: a mark alone would lose the decision, a count
      // alone would let it count twice.
      store.transaction(() => {
        if (once) counted.put({ id: once.card_id });
        records.put(next);
      });
      return next;
    },

    suggestPromotion: suggestion,

    promote(id, action_id) {
      // Worked out afresh with the action's own risk class, so a suggestion that was made earlier
      // or with another class can't be applied.
      const suggested = suggestion(id, action_id);
      if (!suggested) throw new RoleError("conflict", `这个动作现在不够条件升级：${action_id}`);
      return save(promote(assignments.require(id), suggested, clock));
    },

    demote: (id, action_id, reason) => save(demote(assertLive(assignments.require(id)), action_id, reason, clock)),
  };
}
