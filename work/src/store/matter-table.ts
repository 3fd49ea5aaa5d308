import type { Store, SyncStatement } from "@plenvaro/core";
import type { Matter } from "../records/matter.ts";
import { handoffColumns, listPlaceOf, matchHandoff, matchMatter } from "./filters.ts";
import type { HandoffFilter, ListPlace, MatterFilter } from "./filters.ts";
import { equals, Table, type Condition } from "./table.ts";
import { TIES, tiesOfMatter, tiesOfViewer } from "./visibility.ts";

/** One stretch of an index, in which matters lie in the order of the list. */
interface Lane {
  from: string;
  /** The table whose index it is, and its column for the matter's id. */
  table: string;
  id: string;
  conditions: Condition[];
}

const ALL_MATTERS: Lane = { from: "matters", table: "matters", id: "matters.id", conditions: [] };

/**
 * A list reads at most `limit` places from each lane that it covers, merges them, and opens only the matters that it
 * returns. So a first page costs the same however many matters there are, and however few of them the viewer sees.
 */
export class MatterTable {
  private readonly file: Store;
  private readonly matters: Table<Matter>;
  private readonly untie: SyncStatement;
  private readonly tie: SyncStatement;

  constructor(file: Store) {
    this.file = file;
    this.matters = new Table(file, "matters", (matter: Matter) => ({
      workspace_id: matter.workspace_id,
      position_id: matter.position_id,
      kind: matter.kind,
      status: matter.status,
      goal_id: matter.goal_id,
      last_activity: listPlaceOf(matter).last_activity,
      is_archived: matter.archived_at !== undefined,
      is_ask: matter.ask !== undefined,
      is_quick: matter.ask?.quick === true,
      ...handoffColumns(matter),
    }));
    this.untie = file.prepare("DELETE FROM matter_ties WHERE matter_id = ?");
    this.tie = file.prepare("INSERT INTO matter_ties (matter_id, tie, is_archived, last_activity) VALUES (?, ?, ?, ?)");
  }

  put(matter: Matter): void {
    const { id, last_activity } = listPlaceOf(matter);
    this.file.transaction(() => {
      this.matters.put(matter);
      this.untie.run(id);
      for (const tie of tiesOfMatter(matter)) this.tie.run(id, tie, matter.archived_at !== undefined, last_activity);
    });
  }

  get(id: string): Matter | undefined {
    return this.matters.get(id);
  }

  list(filter: MatterFilter): Matter[] {
    const shelves = filter.archived === undefined ? [false, true] : [filter.archived];
    const places = lanesOf(filter).flatMap((lane) => shelves.flatMap((archived) => this.read(lane, archived, filter)));
    const ids = new Set(places.sort(newestFirst).map(({ id }) => id));
    return [...ids].slice(0, filter.limit).flatMap((id) => this.get(id) ?? []);
  }

  listHanded(filter: HandoffFilter): Matter[] {
    return this.matters.list(matchHandoff(filter), "last_activity DESC, id DESC");
  }

  private read({ from, table, id, conditions }: Lane, archived: boolean, filter: MatterFilter): ListPlace[] {
    const { after, limit } = filter;
    return this.matters.rows<ListPlace>(
      `SELECT ${id} AS id, ${table}.last_activity AS last_activity FROM ${from}`,
      [
        ...conditions,
        equals(`${table}.is_archived`, archived),
        after && [`(${table}.last_activity, ${id}) < (?, ?)`, after.last_activity, after.id],
        ...matchMatter(filter),
      ],
      `${table}.last_activity DESC, ${id} DESC`,
      limit,
    );
  }
}

function lanesOf({ visible_to: viewer, participant }: MatterFilter): Lane[] {
  if (!viewer) return [participant === undefined ? ALL_MATTERS : tiedBy(TIES.participant(participant))];
  const lanes = tiesOfViewer(viewer).map((tie) => tiedBy(tie));
  if (!viewer.held_position_ids) return lanes;
  const unheld = "position_id IS NULL OR position_id NOT IN (SELECT value FROM json_each(?))";
  return [...lanes, tiedBy(TIES.unattended, [unheld, JSON.stringify(viewer.held_position_ids)])];
}

function tiedBy(tie: string, ...further: Condition[]): Lane {
  return {
    // CROSS JOIN keeps the planner from beginning with the matters.
    from: "matter_ties AS ties CROSS JOIN matters ON matters.id = ties.matter_id",
    table: "ties",
    id: "ties.matter_id",
    conditions: [["ties.tie = ?", tie], ...further],
  };
}

function newestFirst(a: ListPlace, b: ListPlace): number {
  return b.last_activity - a.last_activity || Number(b.id > a.id) - Number(b.id < a.id);
}
