/*
 * Stores and lists the work records through one SQLite file, which every table here shares. A put
 * hands the record to its table, which keeps it as JSON next to the columns that a function of the
 * record yields; a list turns its filter into conditions on those columns and opens only the rows
 * that match. Matters and card moves have classes of their own over the same file, so
 * `transaction` can span them as well. After `close` none of the tables can be used.
 */
import { openStore, Store, type StoreOptions, type SyncStatement } from "@plenvaro/core";
import type { MatterEvent } from "../records/matter-event.ts";
import type { Matter } from "../records/matter.ts";
import type { DailyPlan, Goal, Review } from "../records/planning.ts";
import type { Todo } from "../records/todo.ts";
import { CardMoves } from "./card-moves.ts";
import { handoffColumns, matchGoal, matchHandoff, matchReview, matchTodo } from "./filters.ts";
import type { GoalFilter, HandoffFilter, MatterFilter, ReviewFilter, TimelineFilter, TodoFilter } from "./filters.ts";
import { MatterTable } from "./matter-table.ts";
import { WORK_FILE, WORK_MIGRATIONS } from "./migrations.ts";
import { equals, millisecondsOf, Table } from "./table.ts";

export type WorkStore = SqliteWorkStore;

/**
 * A clock that stands still at 1970-01-01T00:00:00.000Z.
 */
const AT_THE_EPOCH = { now: () => new Date(0).toISOString() };

/** All work of a brand. It checks no record: `Work` keeps the invariants. Every put inserts, or replaces by id. */
export class SqliteWorkStore {
  readonly cardMoves: CardMoves;
  private readonly file: Store;
  private readonly matters: MatterTable;
  private readonly entries: Table<MatterEvent>;
  /**
   * Prepared once in the constructor and reused for each count.
   */
  private readonly entryCount: SyncStatement<{ count: number }>;
  private readonly todos: Table<Todo>;
  private readonly goals: Table<Goal>;
  private readonly plans: Table<DailyPlan>;
  private readonly reviews: Table<Review>;

  /** Takes a file that was opened with `WORK_MIGRATIONS`, or opens one. */
  constructor(source: Store | StoreOptions = {}) {
    // The options are spread last, so a clock given by the caller replaces the fixed one. An open
    // store is used as it stands, and no migrations are passed for it here.
    const file =
      source instanceof Store ? source : openStore(WORK_FILE, WORK_MIGRATIONS, { clock: AT_THE_EPOCH, ...source });
    this.file = file;
    this.cardMoves = new CardMoves(file);
    this.matters = new MatterTable(file);
    // The column function returns the values to filter and sort by. An entry whose `at` doesn't
    // parse gets NULL for `at_ms`.
    this.entries = new Table(file, "matter_events", ({ matter_id, at }) => ({ matter_id, at_ms: millisecondsOf(at) }));
    this.entryCount = file.prepare("SELECT count(*) AS count FROM matter_events WHERE matter_id = ?");
    this.todos = new Table(file, "todos", todoColumns);
    this.goals = new Table(file, "goals", goalColumns);
    this.plans = new Table(file, "plans", ({ workspace_id, person_id, date }) => ({ workspace_id, person_id, date }));
    this.reviews = new Table(file, "reviews", reviewColumns);
  }

  putMatter(matter: Matter): void {
    this.matters.put(matter);
  }

  getMatter(id: string): Matter | undefined {
    return this.matters.get(id);
  }

  /** The latest activity first. */
  listMatters(filter: MatterFilter): Matter[] {
    return this.matters.list(filter);
  }

  /** In the order of `listMatters`. */
  listHandedMatters(filter: HandoffFilter): Matter[] {
    return this.matters.listHanded(filter);
  }

  /** An entry with the id of an earlier one takes its place. */
  appendMatterEvent(entry: MatterEvent): void {
    this.entries.put(entry);
  }

  getMatterEvent(id: string): MatterEvent | undefined {
    return this.entries.get(id);
  }

  /** The oldest first; those of one time as they were appended. */
  listMatterEvents(matter_id: string, { before, before_id, limit }: TimelineFilter = {}): MatterEvent[] {
    // Reads backwards so that the limit keeps the latest entries. With entries a at 10, b and c at
    // 20 and d at 30, a limit of 2 selects d, c and the caller gets c, d. Passing c as `before_id`
    // leaves b and a: the row id separates entries of one time, which `before` alone can't do. An
    // id that isn't stored makes the comparison NULL and the list empty. Conditions that come out
    // false are dropped by `Table.rows`.
    const newestFirst = this.entries.list(
      [
        equals("matter_id", matter_id),
        before !== undefined && ["at_ms < ?", millisecondsOf(before)],
        before_id !== undefined && [
          "(at_ms, rowid) < (SELECT at_ms, rowid FROM matter_events WHERE id = ?)",
          before_id,
        ],
      ],
      "at_ms DESC, rowid DESC",
      limit,
    );
    // Entries without a readable time sort last in the descending query, so after the reversal
    // they come first.
    return newestFirst.reverse();
  }

  countMatterEvents(matter_id: string): number {
    // Counts rows without opening them, so the number can exceed the length of `listMatterEvents`,
    // which leaves out what the present key can't open.
    return this.entryCount.get(matter_id)?.count ?? 0;
  }

  putTodo(todo: Todo): void {
    this.todos.put(todo);
  }

  getTodo(id: string): Todo | undefined {
    return this.todos.get(id);
  }

  /** In the order in which they were made. */
  listTodos(filter: TodoFilter): Todo[] {
    return this.todos.list(matchTodo(filter), "rowid", filter.limit);
  }

  /** In the order of `listTodos`. */
  listHandedTodos(filter: HandoffFilter): Todo[] {
    return this.todos.list(matchHandoff(filter), "rowid");
  }

  putGoal(goal: Goal): void {
    this.goals.put(goal);
  }

  getGoal(id: string): Goal | undefined {
    return this.goals.get(id);
  }

  /** The oldest first. */
  listGoals(filter: GoalFilter): Goal[] {
    return this.goals.list(matchGoal(filter), "created_ms, id");
  }

  putPlan(plan: DailyPlan): void {
    this.plans.put(plan);
  }

  getPlan(id: string): DailyPlan | undefined {
    return this.plans.get(id);
  }

  findPlan(workspace_id: string, person_id: string, date: string): DailyPlan | undefined {
    const ofThatDay = [equals("workspace_id", workspace_id), equals("person_id", person_id), equals("date", date)];
    // If a person has several plans for one day, the one whose row was inserted last is returned.
    // Replacing an older plan by its id doesn't bring it to the front.
    return this.plans.list(ofThatDay, "rowid DESC", 1)[0];
  }

  putReview(review: Review): void {
    this.reviews.put(review);
  }

  /** The newest first. */
  listReviews(filter: ReviewFilter): Review[] {
    return this.reviews.list(matchReview(filter), "created_ms DESC, rowid DESC", filter.limit);
  }

  /** Keeps all that `write` stores, or nothing when it fails. */
  transaction<Result>(write: () => Result): Result {
    // `write` has to do its work before it returns: the transaction doesn't wait for a promise.
    return this.file.transaction(write);
  }

  /**
   * Also closes a store that was passed to the constructor, so its other users lose it too.
   */
  close(): void {
    this.file.close();
  }
}

/** The same store, in memory. */
export class MemoryWorkStore extends SqliteWorkStore {
  constructor(options: Omit<StoreOptions, "dbPath" | "database"> = {}) {
    super(options);
  }
}

function todoColumns(todo: Todo) {
  const { workspace_id, owner, position_id, matter_id, goal_id, parent_id, horizon, status, scheduled, due } = todo;
  const time = { is_scheduled: scheduled !== undefined, point_ms: millisecondsOf(scheduled?.start ?? due) };
  return {
    workspace_id,
    owner,
    position_id,
    matter_id,
    goal_id,
    parent_id,
    horizon,
    status,
    ...time,
    ...handoffColumns(todo),
  };
}

function goalColumns({ workspace_id, level, parent_id, position_id, owner, status, created_at }: Goal) {
  return { workspace_id, level, parent_id, position_id, owner, status, created_ms: millisecondsOf(created_at) };
}

/**
 * Only the kind of the period becomes a column; the rest of it can be read from the JSON alone.
 */
function reviewColumns({ workspace_id, person_id, period, created_at }: Review) {
  return { workspace_id, person_id, kind: period.kind, created_ms: millisecondsOf(created_at) };
}
