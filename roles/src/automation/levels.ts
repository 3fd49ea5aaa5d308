/*
 * Moves an action between autonomy levels on the evidence of people's decisions. recordDecision
 * adds to the counts in an assignment's automation state, suggestPromotion weighs those counts
 * against the role's target, and promote or demote sets the level. Nothing is stored here: a
 * change comes back as a new assignment, which the caller has to keep. A level can change only
 * where the action already has state.
 */
import type { AutonomyLevel, RiskClass } from "@plenvaro/contracts";
import type { Clock } from "@plenvaro/core";
import { freshState, type Assignment, type AutomationState } from "../assignments/assignment.ts";
import type { RoleDefinition } from "../documents/role-definition.ts";
import { RoleError } from "../role-error.ts";

export type DecisionOutcome = "accepted" | "edited" | "rejected";

export interface PromotionSuggestion {
  assignment_id: string;
  action_id: string;
  from: "L1";
  to: "L2";
  risk_class: RiskClass;
  samples: number;
  adoption_rate: number;
  lower_bound: number;
  /** The rate that the role asks for. */
  target: number;
  reason: string;
}

/** The one-sided 95% quantile of the standard normal distribution. */
const Z = 1.6448536269514722;

/** The lower end of the Wilson score interval: a short run of luck doesn't prove much. */
export function adoptionLowerBound(accepted: number, samples: number): number {
  // Written as a negation so that NaN gives 0 too.
  if (!(samples > 0 && accepted > 0)) return 0;
  const rate = Math.min(1, accepted / samples);
  const centre = rate + Z ** 2 / (2 * samples);
  const margin = Z * Math.sqrt((rate * (1 - rate)) / samples + Z ** 2 / (4 * samples ** 2));
  // When all are accepted this comes to n / (n + Z squared): about 0.787 for 10 of 10 and 0.881
  // for 20 of 20. The clamp absorbs rounding.
  return Math.min(1, Math.max(0, (centre - margin) / (1 + Z ** 2 / samples)));
}

export function recordDecision(
  assignment: Assignment,
  action_id: string,
  outcome: DecisionOutcome,
  clock: Clock,
): Assignment {
  // An action without state gets a fresh one at L1 before the decision is counted.
  const state = stateOf(assignment, action_id) ?? freshState("L1", clock.now(), "first_decision");
  const adoption = { ...state.adoption, [outcome]: state.adoption[outcome] + 1 };
  return withState(assignment, action_id, { ...state, adoption });
}

/** Only from "L1" to "L2", and only for an action of low risk. An edited card counts against it. */
export function suggestPromotion(
  assignment: Assignment,
  role: RoleDefinition,
  action_id: string,
  risk_class: RiskClass,
): PromotionSuggestion | undefined {
  // An own-property test, so that an id such as "constructor" doesn't find something inherited.
  const spec = Object.hasOwn(role.automation, action_id) ? role.automation[action_id] : undefined;
  const state = stateOf(assignment, action_id);
  if (assignment.revoked_at !== undefined || risk_class !== "low") return undefined;
  // A missing state ends here too, so the counts below exist.
  if (!spec || spec.ceiling === "L1" || state?.level !== "L1") return undefined;
  const { accepted, edited, rejected } = state.adoption;
  const samples = accepted + edited + rejected;
  const lower_bound = adoptionLowerBound(accepted, samples);
  const target = spec.promotion.adoption_rate_min;
  // The bound is compared, not the plain rate: with a target of 0.8, 10 of 10 isn't enough at
  // 0.787, while 20 of 20 is.
  if (samples === 0 || lower_bound < target) return undefined;
  return {
    assignment_id: assignment.id,
    action_id,
    from: "L1",
    to: "L2",
    risk_class,
    samples,
    adoption_rate: accepted / samples,
    lower_bound,
    target,
    reason: `one-sided 95% lower bound ${lower_bound.toFixed(4)} >= adoption_rate_min ${target} over ${samples} samples`,
  };
}

export function promote(assignment: Assignment, { action_id, to, reason }: PromotionSuggestion, clock: Clock) {
  return withLevel(assignment, action_id, to, { at: clock.now(), reason });
}

/** One level down. The counts stay. */
export function demote(assignment: Assignment, action_id: string, reason: string, clock: Clock): Assignment {
  // L3 goes to L2; L2 and L1 both end at L1.
  const level = stateOf(assignment, action_id)?.level === "L3" ? "L2" : "L1";
  return withLevel(assignment, action_id, level, { at: clock.now(), reason });
}

function withLevel(
  assignment: Assignment,
  action_id: string,
  level: AutonomyLevel,
  last_change: AutomationState["last_change"],
): Assignment {
  const state = stateOf(assignment, action_id);
  if (!state) throw new RoleError("not_found", `no automation state for action ${action_id}`);
  // The adoption counts pass through, so after a demotion to L1 the old decisions still weigh in
  // the next suggestion.
  return withState(assignment, action_id, { ...state, level, last_change });
}

function stateOf({ automation_state }: Assignment, action_id: string): AutomationState | undefined {
  return Object.hasOwn(automation_state, action_id) ? automation_state[action_id] : undefined;
}

function withState(assignment: Assignment, action_id: string, state: AutomationState): Assignment {
  return { ...assignment, automation_state: { ...assignment.automation_state, [action_id]: state } };
}
