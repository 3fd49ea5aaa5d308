/*
 * Shows how far each action of an assignment is automated, and moves that level up or down. The
 * levels and the track record belong to the brand's roles service; nothing is stored here.
 * Decisions on approval cards feed the record through `countDecision`, the service derives a
 * promotion from it, and `acceptPromotion` applies one only while it is still suggested. Both
 * level changes go through `rowOf`, so an unknown action is refused before anything changes.
 */
import { ApiError, type AutomationView } from "@plenvaro/api";
import type { ApprovalItem, EventEnvelope } from "@plenvaro/contracts";
import type { DecisionOutcome, RoleAction } from "@plenvaro/roles";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Acting, OrgContext } from "../org-context.ts";
import { requireAssignment } from "./assignment-view.ts";

export interface AutomationOperations {
  /** One row for each action of a live assignment. */
  automationOf(assignment_id: string): AutomationView[];
  /** Only while the track record still suggests it. */
  acceptPromotion(by: Acting, assignment_id: string, action_id: string): AutomationView;
  demote(by: Acting, assignment_id: string, action_id: string, reason: string): AutomationView;
  /** Adds an "approval.decided" event to the track record of the action that proposed the card. */
  countDecision(event: EventEnvelope): void;
}

/**
 * Keyed by `unknown` because the payload is unchecked. An action not listed here yields undefined
 * and isn't counted.
 */
const OUTCOMES = new Map<unknown, DecisionOutcome>([
  ["approve", "accepted"],
  ["approve_edited", "edited"],
  ["reject", "rejected"],
]);

export function automationOperations({ brand, chart, emit }: OrgContext): AutomationOperations {
  const { roles } = brand.server;

  function automationOf(id: string): AutomationView[] {
    const { automation_state } = requireAssignment(brand, id);
    const { actions, automation } = roles.effectiveConfig(id);
    return actions.map(({ id: action_id, risk_class, mandate }) => {
      // An action without an automation entry is shown at L1 with ceiling L1, and one without
      // decisions at zero for all three counts.
      const { level = "L1", ceiling = "L1" } = automation[action_id] ?? {};
      const { accepted = 0, edited = 0, rejected = 0 } = automation_state[action_id]?.adoption ?? {};
      const suggestion = roles.suggestPromotion(id, action_id);
      const adoption = { accepted, edited, rejected };
      return { action_id, risk_class, mandate, level, ceiling, adoption, ...(suggestion && { suggestion }) };
    });
  }

  function rowOf(id: string, action_id: string): AutomationView {
    const row = automationOf(id).find((candidate) => candidate.action_id === action_id);
    if (!row) throw new ApiError("not_found", `这条分配没有这个动作：${action_id}`);
    return row;
  }

  // Gives the test that picks the action behind a card. A staged change is matched by the kind of
  // its stored change, an outbound draft by its channel; for other cards the test fails for every
  // action.
  function proposedBy(card: ApprovalItem): (action: RoleAction) => boolean {
    const { channel, change_id } = isRecord(card.payload) ? card.payload : {};
    const change = typeof change_id === "string" ? brand.cards.getChange(change_id) : undefined;
    if (card.kind === "staged_change" && change) return ({ change_kind }) => change_kind === change.kind;
    // Without the check for undefined, a draft with no channel would match the first action that
    // has no `draft_channel`.
    return ({ draft_channel }) => card.kind === "outbound_draft" && channel !== undefined && draft_channel === channel;
  }

  return {
    automationOf,

    acceptPromotion(by, assignment_id, action_id) {
      // Read before promoting, since the event needs the suggestion's `from`, `to` and `reason`.
      const { suggestion } = rowOf(assignment_id, action_id);
      if (!suggestion) throw new ApiError("conflict", `这个动作现在没有升级建议：${action_id}`);
      roles.promote(assignment_id, action_id);
      const { from, to, reason } = suggestion;
      emit(by, "assignment.promoted", { assignment_id, action_id, from, to, reason });
      return rowOf(assignment_id, action_id);
    },

    demote(by, assignment_id, action_id, reason) {
      const { level: from } = rowOf(assignment_id, action_id);
      roles.demote(assignment_id, action_id, reason);
      // Read again because the service picks the new level, which the event reports as `to`.
      const row = rowOf(assignment_id, action_id);
      emit(by, "assignment.demoted", { assignment_id, action_id, from, to: row.level, reason });
      return row;
    },

    countDecision({ actor, subject, payload }) {
      const outcome = isRecord(payload) && OUTCOMES.get(payload.action);
      const card = subject && brand.cards.get(subject.id);
      // Only a person's decision counts, so automatic ones can't earn a promotion.
      if (actor.kind !== "person" || !outcome || !card) return;
      const assignment = roles.assignments.get(card.proposer.assignment_id ?? "");
      if (assignment?.workspace_id !== brand.id) return;
      // The first matching action takes the credit, even if several of the role share a change
      // kind or channel.
      const action = chart.roleOf(assignment.role_id)?.actions.find(proposedBy(card));
      // Once a card, so that neither a repeated event nor approving, undoing and approving again earns anything.
      if (action) roles.recordDecision(assignment.id, action.id, outcome, { card_id: card.id });
    },
  };
}
