import type { JsonObject } from "@plenvaro/contracts";
import type { CalendarItem } from "../calendar/items.ts";
import { dayRange, type LocalNow } from "../local-time.ts";
import { given } from "../records/fields.ts";
import type { BattleReport, PlanDraft, Review, ReviewDraft, ReviewKind } from "../records/planning.ts";
import type { Todo } from "../records/todo.ts";
import type { ReviewFilter } from "../store/filters.ts";
import { inboxOf } from "../todos/horizon.ts";
import type { WorkContext } from "../work-context.ts";
import type { GoalProgress } from "./goals.ts";
import { draftPlan, type PlanFacts } from "./plan-draft.ts";

export interface CardOutcome {
  blocked: boolean;
  auto_approved: boolean;
  applied: boolean;
  /**
   * Counts only for a card that is neither blocked nor auto-approved.
   */
  decided_by_person: boolean;
}

export interface ReviewFacts extends LocalNow, Pick<Review, "person_id" | "period"> {
  goals: readonly GoalProgress[];
  /** Of the cards of the period. */
  outcomes: readonly CardOutcome[];
  /** Those due today, finished or not. */
  todos: readonly Pick<Todo, "status">[];
  meetings: readonly CalendarItem[];
  /**
   * Absent and undefined come to the same: the draft then has no such member.
   */
  duplicates?: JsonObject[] | undefined;
  lessons?: JsonObject[] | undefined;
  digests?: JsonObject | undefined;
  /** Its `now` lies in the day that is planned. */
  tomorrow: Omit<PlanFacts, "person_id" | "goals" | "tz_offset_minutes">;
}

const PERIOD_LABELS: Record<ReviewKind, string> = { day: "今天", week: "本周", month: "本月" };

/**
 * The blocked cards are split off first, so an auto-approved card that was blocked counts only as
 * blocked. A card that passed but was neither auto-approved nor decided by a person counts
 * nowhere, so the numbers may add up to less than the total. Of five cards, one blocked, two
 * automatic with one applied, one decided and one undecided, the result is `ai_handled` 2,
 * `you_handled` 1, `auto_sent` 1, `blocked` 1.
 */
export function battleReport(outcomes: readonly CardOutcome[]): BattleReport {
  const passed = outcomes.filter(({ blocked }) => !blocked);
  const automatic = passed.filter(({ auto_approved }) => auto_approved);
  return {
    ai_handled: automatic.length,
    you_handled: passed.filter(({ auto_approved, decided_by_person }) => !auto_approved && decided_by_person).length,
    auto_sent: automatic.filter(({ applied }) => applied).length,
    blocked: outcomes.length - passed.length,
  };
}

export function buildReview(facts: ReviewFacts): ReviewDraft {
  const { person_id, period, goals, todos, duplicates, lessons, digests } = facts;
  return {
    person_id,
    period,
    cards: battleReport(facts.outcomes),
    goals: goals.map(({ goal_id, title, status, progress_pct }) => given({ goal_id, title, status, progress_pct })),
    todos: { total: todos.length, done: todos.filter(({ status }) => status === "done").length },
    meetings: facts.meetings.length,
    ...given({ duplicates, lessons, digests }),
    next_plan_draft: draftNextPlan(facts),
    created_at: facts.now,
  };
}

export function reviewTitle(
  review: Pick<ReviewDraft, "period" | "cards" | "created_at">,
  pastWeekLabel = "上周",
): string {
  const { period, cards, created_at } = review;
  // A week that ends at the very moment of creation is already past. A time that doesn't parse
  // gives NaN, the comparison fails, and the label stays "本周".
  const isPastWeek = period.kind === "week" && Date.parse(created_at) >= Date.parse(period.end);
  const label = isPastWeek ? pastWeekLabel : PERIOD_LABELS[period.kind];
  return `${label}的复盘：你处理 ${cards.you_handled} 张，AI ${cards.ai_handled} 张`;
}

/**
 * The members after the spread win, so `created_at` becomes the time of saving, not the `now` of
 * the facts.
 */
export function saveReview(work: WorkContext, draft: ReviewDraft, approval_item_id?: string): Review {
  const review: Review = {
    ...draft,
    id: work.newId("rev"),
    schema_version: 1,
    workspace_id: work.workspace_id,
    created_at: work.now(),
    ...given({ approval_item_id }),
  };
  work.store.putReview(review);
  return review;
}

/** The newest first. */
export function listReviews(work: WorkContext, filter: Omit<ReviewFilter, "workspace_id"> = {}): Review[] {
  // `workspace_id` comes last, so nothing in the filter can replace it.
  return work.store.listReviews({ ...filter, workspace_id: work.workspace_id });
}

/**
 * Relies on the newest coming first, since it reads just one. Undefined when there is none.
 */
export function latestReview(work: WorkContext, person_id: string, kind: ReviewKind): Review | undefined {
  return listReviews(work, { person_id, kind, limit: 1 })[0];
}

/** As seen from the start of that day: its hours are all free, and what falls due on it has become today's. */
function draftNextPlan({ tomorrow, person_id, goals, tz_offset_minutes }: ReviewFacts): PlanDraft {
  const morning = { now: dayRange({ now: tomorrow.now, tz_offset_minutes }).from, tz_offset_minutes };
  // The groups are flattened and sorted anew, because they depend on the moment they are seen
  // from.
  const inbox = inboxOf(Object.values(tomorrow.inbox).flat(), morning);
  // `morning` and `inbox` must follow `tomorrow`, whose own `now` and inbox they replace.
  return draftPlan({ ...tomorrow, ...morning, inbox, person_id, goals });
}
