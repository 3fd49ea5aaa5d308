/*
 * Drafts each person's plan for the day, and carries the draft of a day's review over into the
 * next one. The review job calls `schedulePlanRelay`, which sets a single task; when that fires,
 * `relayPlan` stores the review's draft as a plan. `draftPlansFor` runs later in the morning and
 * puts drafted plans on cards.
 */
import type { Actor, ApprovalItem, JsonObject } from "@plenvaro/contracts";
import { HOUR_MS } from "@plenvaro/contracts/durations";
import { MEMBER_ROLE_ID } from "@plenvaro/roles";
import { SYSTEM_ASSIGNMENT, type FireContext } from "@plenvaro/schedule/scheduling";
import { planSummary, type DailyPlan, type Review } from "@plenvaro/work";
import type { Brand } from "../assembly/brand.ts";
import { schedule } from "../schedule/feature.ts";
import { addressedToHolder } from "../schedule/index.ts";
import { work } from "../work/feature.ts";
import { forEachHolder } from "./holders.ts";
import { PLAN_RELAY_HANDLER } from "./names.ts";

/** Before the morning's plans, which then put the relayed draft on a card. */
const RELAY_HOUR = 7;
/**
 * A review that the store doesn't return within this limit is treated as gone, and its draft is
 * not relayed.
 */
const REVIEWS_SEARCHED = 50;

export async function draftPlansFor(brand: Brand): Promise<{ plans: string[]; work_done: number }> {
  const { planning, work: store } = await brand.use(work);
  let work_done = 0;
  const plans = await forEachHolder(brand, async (holder) => {
    const plan = await planning.todayPlan(holder, false);
    // An empty plan gets no card, and neither does one that is already linked to a card, so a
    // second run on the same day doesn't ask again.
    if (plan.state === "drafted" && plan.approval_item_id === undefined && plan.suggestions.length > 0) {
      store.linkPlanApproval(plan.id, (await createPlanCard(brand, holder, plan)).id);
      work_done += 1;
    }
    return plan.id;
  });
  // Not reached if a holder failed: `forEachHolder` then throws, after the others have their
  // cards.
  return { plans, work_done };
}

function createPlanCard(
  brand: Brand,
  { person_id, role_id, assignment_id }: Required<Actor>,
  plan: DailyPlan,
): Promise<ApprovalItem> {
  // The dedupe key holds the position and the date, so it stays the same if the card is proposed
  // again for that day.
  return brand.cards.propose({
    ...addressedToHolder(person_id),
    kind: "daily_plan",
    role_id,
    subject: { object: { type: "daily_plan", id: plan.id } },
    dedupe_key: `${brand.id}:daily_plan:${assignment_id}:${plan.date}`,
    title: `今天的计划：${plan.suggestions.length} 条建议`,
    summary: planSummary(plan),
    payload: plan as unknown as JsonObject,
    proposer: { kind: "system", id: "work.planner" },
    options: plan.options.map(({ id, label }) => ({ id, label })),
  });
}

/** For a day's review: its draft becomes the plan of the next morning. */
export async function schedulePlanRelay(
  brand: Brand,
  { id: review_id, person_id: owner, period }: Review,
): Promise<void> {
  const { scheduler } = await brand.server.shared(schedule).open();
  // Made from the review's id, so a repeated call finds the task that is there. The test must come
  // before the clearing below, which would otherwise delete this review's own ended relay and let
  // it be scheduled a second time.
  const id = `relay_${review_id}`;
  if (scheduler.get(id)) return;
  const relay = { workspace_id: brand.id, owner, handler: PLAN_RELAY_HANDLER };
  // One a day for each person would pile up.
  for (const ended of scheduler.list({ ...relay, state: ["done", "failed", "cancelled"] }))
    scheduler.store.deleteTask(ended.id);
  // Due seven hours after the period's end: one that ends at 00:00 UTC gives 07:00 UTC.
  scheduler.schedule({
    ...relay,
    id,
    role_id: MEMBER_ROLE_ID,
    assignment_id: SYSTEM_ASSIGNMENT,
    title: "把昨晚复盘的产物接成今天的计划草案",
    params: { review_id },
    trigger: { kind: "once", at: new Date(Date.parse(period.end) + RELAY_HOUR * HOUR_MS).toISOString() },
    created_by: "user",
    misfire_policy: "run_once_now",
  });
}

export async function relayPlan(brand: Brand, { task }: FireContext) {
  const { work: store } = await brand.use(work);
  const reviews = store.listReviews({ person_id: task.owner, limit: REVIEWS_SEARCHED });
  const review = reviews.find(({ id }) => id === task.params?.review_id);
  if (!review) return { skipped: "review_gone" };
  const { suggestions, date, basis, options } = review.next_plan_draft;
  // An empty one would stand in the way of the plan that the morning drafts from what has come in since.
  if (suggestions.length > 0 && date && basis && options) {
    store.planFromDraft({ person_id: review.person_id, suggestions, date, basis, options });
  }
  return { review_id: review.id, suggestions: suggestions.length };
}
