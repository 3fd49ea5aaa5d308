import { isDispatchNews, isOutcomeNews, type Handoff } from "../records/handoff.ts";
import type { Matter, MatterStatus } from "../records/matter.ts";
import type { ReviewKind } from "../records/planning.ts";
import type { Horizon, TodoStatus } from "../records/todo.ts";
import { among, equals, millisecondsOf, type Conditions } from "./table.ts";
import { TIES, type Viewer } from "./visibility.ts";

type Open<Members> = { [Name in keyof Members]?: Members[Name] | undefined };

/** A record passes when every condition that is given holds. */
type Filter<Members> = { workspace_id: string } & Open<Members>;

export type MatterFilter = Filter<{
  position_id: string;
  kind: string;
  goal_id: string;
  status: readonly MatterStatus[];
  participant: string;
  /** The id of a thread that it pins. */
  thread: string;
  visible_to: Viewer;
  archived: boolean;
  asks: boolean;
  /** Quick questions are listed only when this is true, and then nothing else is. */
  quick: boolean;
  /** The last matter of the page before. */
  after: ListPlace;
  limit: number;
}>;

/** Where a matter stands in the lists. */
export interface ListPlace {
  last_activity: number;
  id: string;
}

export type TimelineFilter = Open<{
  /** A time. */
  before: string;
  /** An entry. For paging, since entries can share a time. */
  before_id: string;
  /** The newest ones are kept. */
  limit: number;
}>;

export type TodoFilter = Filter<{
  owner: string;
  position_id: string;
  matter_id: string;
  goal_id: string;
  parent_id: string;
  horizon: readonly Horizon[];
  status: readonly TodoStatus[];
  scheduled_only: boolean;
  /** The start of its slot, or else its due time, lies in [from, to). A todo with neither doesn't pass. */
  from: string;
  to: string;
  /** The last todo of the page before. */
  after_id: string;
  limit: number;
}>;

export type GoalFilter = Filter<{
  level: string;
  position_id: string;
  owner: string;
  parent_id: string;
  status: readonly string[];
}>;

export type ReviewFilter = Filter<{ person_id: string; kind: ReviewKind; limit: number }>;

/** Only what has a handoff passes. */
export type HandoffFilter = Filter<Pick<Handoff, "state" | "from" | "to"> & { is_news: boolean }>;

/** A matter whose activity doesn't parse comes last. */
export function listPlaceOf({ id, context }: Matter): ListPlace {
  return { id, last_activity: millisecondsOf(context.last_activity) ?? 0 };
}

/** The conditions on a matter's own row. `archived`, `after` and `visible_to` pick the stretch of an index to read. */
export function matchMatter(filter: MatterFilter): Conditions {
  const { participant, thread } = filter;
  return [
    equals("workspace_id", filter.workspace_id),
    equals("position_id", filter.position_id),
    equals("kind", filter.kind),
    equals("goal_id", filter.goal_id),
    among("status", filter.status),
    equals("is_ask", filter.asks),
    equals("is_quick", filter.quick === true),
    participant !== undefined && [
      "EXISTS (SELECT 1 FROM matter_ties WHERE matter_id = matters.id AND tie = ?)",
      TIES.participant(participant),
    ],
    thread !== undefined && ["id IN (SELECT matter_id FROM matter_ties WHERE tie = ?)", TIES.thread(thread)],
  ];
}

export function matchTodo(filter: TodoFilter): Conditions {
  const { from, to, after_id } = filter;
  return [
    equals("workspace_id", filter.workspace_id),
    equals("owner", filter.owner),
    equals("position_id", filter.position_id),
    equals("matter_id", filter.matter_id),
    equals("goal_id", filter.goal_id),
    equals("parent_id", filter.parent_id),
    among("horizon", filter.horizon),
    among("status", filter.status),
    filter.scheduled_only === true && ["is_scheduled"],
    from !== undefined && ["point_ms >= ?", millisecondsOf(from)],
    to !== undefined && ["point_ms < ?", millisecondsOf(to)],
    after_id !== undefined && ["rowid > (SELECT rowid FROM todos WHERE id = ?)", after_id],
  ];
}

export function matchGoal(filter: GoalFilter): Conditions {
  return [
    equals("workspace_id", filter.workspace_id),
    equals("level", filter.level),
    equals("position_id", filter.position_id),
    equals("owner", filter.owner),
    equals("parent_id", filter.parent_id),
    among("status", filter.status),
  ];
}

export function matchReview({ workspace_id, person_id, kind }: ReviewFilter): Conditions {
  return [equals("workspace_id", workspace_id), equals("person_id", person_id), equals("kind", kind)];
}

/** The same in the tables of matters and of todos. */
export function handoffColumns({ handoff }: { handoff?: Handoff }) {
  const handoff_is_news = handoff !== undefined && (isOutcomeNews(handoff) || isDispatchNews(handoff));
  return { handoff_state: handoff?.state, handoff_from: handoff?.from, handoff_to: handoff?.to, handoff_is_news };
}

export function matchHandoff({ workspace_id, state, from, to, is_news }: HandoffFilter): Conditions {
  return [
    equals("workspace_id", workspace_id),
    equals("handoff_state", state) ?? ["handoff_state IS NOT NULL"],
    equals("handoff_from", from),
    equals("handoff_to", to),
    equals("handoff_is_news", is_news),
  ];
}
