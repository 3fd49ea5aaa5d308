import { freeSlots } from "../calendar/free-time.ts";
import { type CalendarItem, todoItem } from "../calendar/items.ts";
import { dayRange, localDate, type LocalNow } from "../local-time.ts";
import { given } from "../records/fields.ts";
import type { PlanDraft, PlanSuggestion } from "../records/planning.ts";
import type { Todo } from "../records/todo.ts";
import { findInProgressSimilar, type InProgressItem } from "../todos/collisions.ts";
import type { Inbox } from "../todos/horizon.ts";
import type { GoalProgress } from "./goals.ts";

/** What the plan for the day of `now` is made from. */
export interface PlanFacts extends LocalNow {
  person_id: string;
  goals: readonly GoalProgress[];
  inbox: Inbox;
  cards_waiting: number;
  today_meetings?: readonly CalendarItem[] | undefined;
  /** The assignment whose agent could take a todo. */
  delegate_to?: string | undefined;
}

export interface HeldBackSuggestion {
  suggestion_id: string;
  reason: "in_progress_elsewhere";
  owner: string;
  conflicts_with: string;
}

export interface SuggestionScreening extends LocalNow {
  suggestions: readonly PlanSuggestion[];
  in_progress: readonly InProgressItem[];
  person_id: string;
  position_id?: string | undefined;
}

/** A day that holds this many todos gets no further ones pulled in. */
const FULL_DAY = 5;
const MOST_DELEGATIONS = 2;

/** Only what is due, or what a goal needs, is ticked: more work and an agent's run are for the person to choose. */
export function draftPlan(facts: PlanFacts): PlanDraft {
  const { person_id, goals, cards_waiting, today_meetings = [] } = facts;
  const dayEnd = Date.parse(dayRange(facts).to);
  const due = facts.inbox.today.filter((todo) => Date.parse(todo.scheduled?.start ?? todo.due ?? "") < dayEnd);
  return {
    person_id,
    date: localDate(facts),
    suggestions: [...goalSuggestions(facts), ...slotSuggestions(facts), ...promotions(facts), ...delegations(facts)],
    basis: {
      meetings: today_meetings.length,
      due_todos: due.length,
      cards_waiting,
      goals: goals.map(({ goal_id, status }) => ({ goal_id, status })),
    },
    options: [
      { id: "adopt", label: "就这么排" },
      { id: "adjust", label: "我调一下" },
      { id: "later", label: "先不排" },
    ],
  };
}

export function promoteSuggestion(todo: Todo, reason: string): PlanSuggestion {
  return { ...suggestionAbout(todo, "promote", reason), horizon: "today" };
}

/** Holds back new todos that would repeat what a colleague is doing. */
export function filterCollidingSuggestions(screening: SuggestionScreening): {
  kept: PlanSuggestion[];
  filtered: HeldBackSuggestion[];
} {
  const { person_id, position_id, now, tz_offset_minutes } = screening;
  // A person's own work is no collision, so it leaves the pool before the comparison.
  const pool = screening.in_progress.filter(({ owner }) => owner !== person_id);
  const kept: PlanSuggestion[] = [];
  const filtered: HeldBackSuggestion[] = [];
  for (const suggestion of screening.suggestions) {
    const { id, title, todo_id } = suggestion;
    const subject = { title, position_id, at: now };
    const [best] = todo_id === undefined ? findInProgressSimilar({ subject, pool, tz_offset_minutes }) : [];
    if (best)
      filtered.push({ suggestion_id: id, reason: "in_progress_elsewhere", owner: best.owner, conflicts_with: best.id });
    else kept.push(suggestion);
  }
  return { kept, filtered };
}

export function planSummary({ basis }: Pick<PlanDraft, "basis">): string {
  const counts: [number, string][] = [
    [basis.meetings, "个会"],
    [basis.due_todos, "条待办到期"],
    [basis.cards_waiting, "张卡等你定"],
    [basis.goals.filter(({ status }) => status === "behind").length, "个目标落后"],
  ];
  // Counts of zero are left out. Two meetings and one waiting card, with nothing else, give
  // 今天手上有：2 个会、1 张卡等你定。
  const parts = counts.filter(([count]) => count > 0).map(([count, words]) => `${count} ${words}`);
  return parts.length > 0 ? `今天手上有：${parts.join("、")}。` : "今天没有会，也没有到期的待办，按建议排就行。";
}

/** A new todo for each goal that is behind and that no todo serves yet. */
function goalSuggestions({ goals, inbox }: PlanFacts): PlanSuggestion[] {
  const served = new Set([...inbox.today, ...inbox.week, ...inbox.backlog].map(({ goal_id }) => goal_id));
  return goals
    .filter(({ goal_id, status }) => status === "behind" && !served.has(goal_id))
    .map(({ goal_id, title, progress_pct = 0, elapsed_pct }) => ({
      id: `sug_create_${goal_id}`,
      kind: "create",
      title: `推进「${title}」`,
      reason: `时间过了 ${Math.round(elapsed_pct)}%，目标才完成 ${Math.round(progress_pct)}%`,
      goal_id,
      horizon: "today",
      selected: true,
    }));
}

function slotSuggestions({ inbox, today_meetings = [], now, tz_offset_minutes }: PlanFacts): PlanSuggestion[] {
  const unplaced = inbox.today.filter((todo) => !todo.scheduled && isFree(todo));
  const taken = [...today_meetings, ...inbox.today.flatMap((todo) => todoItem(todo) ?? [])];
  const slots = freeSlots(now, tz_offset_minutes, taken, unplaced.length);
  return unplaced.flatMap((todo, index) => {
    const scheduled = slots[index];
    if (!scheduled) return [];
    return [{ ...suggestionAbout(todo, "schedule", "今天要做，还没排时间"), scheduled, selected: true }];
  });
}

function promotions({ inbox, goals }: PlanFacts): PlanSuggestion[] {
  const behind = new Set(goals.filter(({ status }) => status === "behind").map(({ goal_id }) => goal_id));
  const isUrgent = ({ goal_id }: Todo) => goal_id !== undefined && behind.has(goal_id);
  const waiting = [...inbox.week, ...inbox.backlog].filter((todo) => !todo.scheduled && isFree(todo));
  // Urgent ones are taken out here, as they are listed on their own below and would otherwise be
  // promoted twice.
  const ofThisWeek = waiting.filter((todo) => todo.horizon === "week" && !isUrgent(todo));
  return [
    ...waiting.filter(isUrgent).map((todo) => promoteSuggestion(todo, "它服务的目标落后了")),
    ...ofThisWeek.map((todo) =>
      promoteSuggestion(todo, todo.carried_over ? "之前留下来的，还没做" : "这周要做，今天还有空"),
    ),
  ].slice(0, Math.max(0, FULL_DAY - inbox.today.length));
}

function delegations({ inbox, delegate_to: assignment_id }: PlanFacts): PlanSuggestion[] {
  if (assignment_id === undefined) return [];
  return inbox.today
    .filter((todo) => todo.status === "open" && !todo.delegate && isFree(todo))
    .filter(({ position_id = assignment_id }) => position_id === assignment_id)
    .slice(0, MOST_DELEGATIONS)
    .map((todo) => ({ ...suggestionAbout(todo, "delegate", "可以让 AI 先做一版"), assignment_id }));
}

/** Its owner could take it up now. */
function isFree({ status, delegate, handoff }: Todo): boolean {
  // A delegation that has ended doesn't stand in the way; one that is running does, as does a
  // handoff still on offer.
  return status !== "blocked" && delegate?.state !== "running" && handoff?.state !== "offered";
}

function suggestionAbout(todo: Todo, kind: PlanSuggestion["kind"], reason: string): PlanSuggestion {
  const { id, title, goal_id, matter_id } = todo;
  return {
    id: `sug_${kind}_${id}`,
    kind,
    title,
    reason,
    todo_id: id,
    ...given({ goal_id, matter_id }),
    selected: false,
  };
}
