import type { Actor } from "@plenvaro/contracts";
import type {
  AdoptedPlan,
  BattleReport,
  CalendarItem,
  DailyPlan,
  Goal,
  GoalInput,
  GoalNode,
  GoalProgress,
  Review,
  ReviewKind,
  SlotProposal,
  TimeRange,
  WorkHours,
} from "@plenvaro/work";

/** A person's day, goals, calendar, plans and reviews. Each answer is about the actor alone. */
export interface PlanningPort {
  home(actor: Actor): Promise<HomeView>;
  goals(actor: Actor): Promise<GoalNode[]>;
  createGoal(actor: Actor, goal: NewGoal): Goal;
  calendar(actor: Actor, query: CalendarQuery): Promise<CalendarItem[]>;
  /** Writes nothing. */
  proposeSlots(actor: Actor, query: SlotQuery): Promise<SlotProposal[]>;
  workHours(actor: Actor): WorkHours;
  setWorkHours(actor: Actor, hours: Partial<WorkHours>): WorkHours;
  todayPlan(actor: Actor, refresh: boolean): Promise<DailyPlan>;
  adoptPlan(actor: Actor, id: string, selected_ids: string[] | undefined): Promise<AdoptedPlan>;
  deferPlan(actor: Actor, id: string): DailyPlan;
  createReview(actor: Actor, kind: ReviewKind): Promise<Review>;
  reviews(actor: Actor, query: { kind: ReviewKind | undefined; limit: number }): Review[];
}

export interface HomeView {
  goals: GoalProgress[];
  report: BattleReport;
  today: {
    timeline: CalendarItem[];
    /** Of unfinished todos: `todos` fall on today, `overdue` on an earlier day. */
    due: { todos: number; overdue: number; cards_waiting: number };
  };
  /** The latest of a day. */
  review?: Review;
  plan?: DailyPlan;
}

export const GOAL_LEVELS = ["company", "position", "personal"] as const;

export interface NewGoal extends Pick<GoalInput, "title" | "metric" | "target" | "period" | "parent_id"> {
  level: (typeof GOAL_LEVELS)[number];
}

export type CalendarLayer = CalendarItem["source"];

export interface CalendarQuery {
  /** Today, when absent. */
  range?: TimeRange | undefined;
  /** All, when absent. */
  layers?: readonly CalendarLayer[] | undefined;
  include_done?: boolean;
}

export interface SlotQuery extends TimeRange {
  todo_ids: string[];
  /** The brand's, when absent. */
  tz_offset_minutes?: number | undefined;
}
