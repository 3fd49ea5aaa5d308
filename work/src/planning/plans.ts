/*
 * Stores the daily plan and guards its changes of state. Today's plan is looked up first and
 * drafted when there is none, or on request as long as adoption hasn't begun. Each draft is
 * screened against work in progress before it is saved as drafted; from there it can be deferred
 * or adopted. Every write goes through one save that stamps the time, and lookups by id treat a
 * plan of another workspace as missing.
 */
import { dayRange, localDate, type LocalNow, type TimeRange } from "../local-time.ts";
import type { DailyPlan, PlanDraft } from "../records/planning.ts";
import { inProgress } from "../todos/in-progress.ts";
import { inbox } from "../todos/todos.ts";
import type { WorkContext } from "../work-context.ts";
import { WorkError } from "../work-error.ts";
import { draftPlan, filterCollidingSuggestions, type PlanFacts } from "./plan-draft.ts";

export interface PlanRequest extends Omit<PlanFacts, keyof LocalNow | "inbox"> {
  position_id?: string | undefined;
  /** Drafts it again, unless its adoption has begun. */
  refresh?: boolean | undefined;
}

export function todayRange(work: WorkContext): TimeRange {
  return dayRange(work.localNow());
}

export function todayDate(work: WorkContext): string {
  return localDate(work.localNow());
}

/** A person has one plan a day. Drafting it writes no todo. */
export function todayPlan(work: WorkContext, request: PlanRequest): DailyPlan {
  const { person_id, position_id, refresh } = request;
  // The lookup and the draft share this reading of the clock, so both mean the same day even
  // around midnight.
  const local = work.localNow();
  const stored = work.store.findPlan(work.workspace_id, person_id, localDate(local));
  if (stored && (!refresh || hasAdoptionBegun(work, stored))) return stored;
  const draft = draftPlan({ ...request, ...local, inbox: inbox(work, person_id) });
  return storeDraft(work, draft, position_id, stored);
}

/** Makes a draft from an earlier day today's plan. Nothing when it is for another day, or the person has a plan. */
export function planFromDraft(work: WorkContext, draft: PlanDraft): DailyPlan | undefined {
  const { person_id, date } = draft;
  if (date !== todayDate(work) || work.store.findPlan(work.workspace_id, person_id, date)) return undefined;
  // Passes no stored plan, so this one gets a new id. The suggestions are screened again, against
  // what is in progress now.
  return storeDraft(work, draft);
}

function storeDraft(work: WorkContext, draft: PlanDraft, position_id?: string, stored?: DailyPlan): DailyPlan {
  const { kept } = filterCollidingSuggestions({
    ...work.localNow(),
    suggestions: draft.suggestions,
    in_progress: inProgress(work),
    person_id: draft.person_id,
    position_id,
  });
  // The order of the spreads matters. An earlier plan overrides the new id, so a redraft keeps its
  // identity and whatever else the draft doesn't set, and the draft then replaces the old content.
  // Emptying created_todo_ids loses nothing, as a stored plan gets here only before its adoption
  // has begun.
  return savePlan(work, {
    id: work.newId("plan"),
    workspace_id: work.workspace_id,
    ...stored,
    ...draft,
    suggestions: kept,
    state: "drafted",
    created_todo_ids: [],
  });
}

export function getPlan({ store, workspace_id }: WorkContext, id: string): DailyPlan | undefined {
  const plan = store.getPlan(id);
  return plan?.workspace_id === workspace_id ? plan : undefined;
}

export function requirePlan(work: WorkContext, id: string): DailyPlan {
  const plan = getPlan(work, id);
  if (!plan) throw new WorkError("not_found", `没有这份每日计划：${id}`);
  return plan;
}

export function linkPlanApproval(work: WorkContext, id: string, approval_item_id: string): DailyPlan {
  return savePlan(work, { ...requirePlan(work, id), approval_item_id });
}

/** It can still be adopted later. */
export function deferPlan(work: WorkContext, id: string): DailyPlan {
  const plan = requirePlan(work, id);
  // A plan in any other state is returned unchanged and unsaved, so deferring can't undo an
  // adoption.
  return plan.state === "drafted" ? savePlan(work, { ...plan, state: "deferred" }) : plan;
}

export function isAdopted({ state }: DailyPlan): boolean {
  return state === "adopted" || state === "adjusted";
}

/**
 * Writes the whole record, so callers spread a plan they have just read and change a few fields.
 */
export function savePlan(work: WorkContext, change: Omit<DailyPlan, "updated_at">): DailyPlan {
  const plan = { ...change, updated_at: work.now() };
  work.store.putPlan(plan);
  return plan;
}

function hasAdoptionBegun(work: WorkContext, plan: DailyPlan): boolean {
  return isAdopted(plan) || plan.applied_ids !== undefined || work.adoptions.has(plan.id);
}
