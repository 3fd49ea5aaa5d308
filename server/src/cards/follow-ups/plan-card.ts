/*
 * Carries a decided daily-plan card over to its plan: the selected option defers the plan, adopts
 * chosen suggestions or adopts it as it stands, while a card of another kind or a plan no longer
 * drafted changes nothing.
 */
import type { ApprovalItem } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import type { DailyPlan, Work } from "@plenvaro/work";
import { approverOf } from "./notice-todo.ts";

export type PlanOutcome = "skipped" | "later" | "adjusted" | "adopted";

/** A plan is acted on once: only while it is a draft. */
export async function onPlanCardDecided(
  work: Pick<Work, "getPlan" | "deferPlan" | "adoptPlan">,
  card: ApprovalItem,
): Promise<PlanOutcome> {
  const by = card.kind === "daily_plan" ? approverOf(card) : undefined;
  const plan = by === undefined ? undefined : work.getPlan(card.subject.object.id);
  if (plan?.state !== "drafted") return "skipped";
  switch (card.decision?.selected_option_id) {
    case "later":
      work.deferPlan(plan.id);
      return "later";
    case "adjust":
      await work.adoptPlan(plan.id, { by, selected_ids: selectedIds(card, plan) });
      return "adjusted";
    default:
      await work.adoptPlan(plan.id, { by });
      return "adopted";
  }
}

function selectedIds({ decision }: ApprovalItem, plan: DailyPlan): string[] {
  const { suggestions: edited } = membersOf(decision?.edited_payload);
  // An edited list counts even when it is empty, so clearing it adopts the plan with no ids; the
  // plan's own suggestions step in only where the edit holds no list.
  const suggestions: readonly unknown[] = Array.isArray(edited) ? edited : plan.suggestions;
  return suggestions.map(membersOf).flatMap(({ id, selected }) => (selected === true ? (textOf(id) ?? []) : []));
}
