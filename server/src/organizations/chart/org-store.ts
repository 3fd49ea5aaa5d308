/*
 * Stores each brand's positions, its marks for packaged positions already given, and its
 * placements of assignments in SQLite tables that all brands share. `orgStoreOf` prepares the
 * statements and binds them to one workspace id, so callers never pass it again. No foreign key
 * links the tables: deleting a position leaves its placements and its seed mark behind, so whoever
 * reads a placement must check that its position still exists.
 */
import type { Migration, Store } from "@plenvaro/core";
import type { Position } from "./position.ts";

export const ORG_FILE = "org.db";

export const ORG_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE org_positions (
        workspace_id TEXT NOT NULL,
        id TEXT NOT NULL,
        json TEXT NOT NULL,
        PRIMARY KEY (workspace_id, id)
      );

      -- The packaged positions that a brand has been given. One that it deleted doesn't come back.
      CREATE TABLE org_seeds (
        workspace_id TEXT NOT NULL,
        template_id TEXT NOT NULL,
        PRIMARY KEY (workspace_id, template_id)
      );

      CREATE TABLE org_placements (
        assignment_id TEXT PRIMARY KEY,
        workspace_id TEXT NOT NULL,
        position_id TEXT NOT NULL
      );
      CREATE INDEX org_placements_by_position ON org_placements (workspace_id, position_id);
    `,
  },
];

/** In which position each assignment was placed. The position may have been deleted since. */
export interface Placements {
  get(assignment_id: string): string | undefined;
  set(assignment_id: string, position_id: string): void;
  list(): { assignment_id: string; position_id: string }[];
  /** Gives how many it moved. */
  move(from: string, to: string): number;
}

/** One brand's share of the file. */
export interface OrgStore {
  placements: Placements;
  /** In the order in which they were first stored. */
  positions(): Position[];
  putPosition(position: Position): void;
  deletePosition(id: string): void;
  /** True the first time for each template. */
  markSeeded(template_id: string): boolean;
  transaction<Result>(write: () => Result): Result;
}

export function orgStoreOf(store: Store, workspace_id: string): OrgStore {
  const positions = store.prepare<{ json: string }>(
    "SELECT json FROM org_positions WHERE workspace_id = ? ORDER BY rowid",
  );
  // The upsert updates the row in place, so an edited position keeps its rowid and with it its
  // place in `positions()`. Replacing the row would move it to the end.
  const putPosition = store.prepare(
    `INSERT INTO org_positions (workspace_id, id, json) VALUES (?, ?, ?)
     ON CONFLICT (workspace_id, id) DO UPDATE SET json = excluded.json`,
  );
  const deletePosition = store.prepare("DELETE FROM org_positions WHERE workspace_id = ? AND id = ?");
  const markSeeded = store.prepare("INSERT OR IGNORE INTO org_seeds (workspace_id, template_id) VALUES (?, ?)");
  return {
    placements: placementsOf(store, workspace_id),
    // Parses afresh on each call, so changing a returned position stores nothing until it goes
    // through `putPosition`.
    positions: () => positions.all(workspace_id).map(({ json }) => JSON.parse(json) as Position),
    putPosition: (position) => void putPosition.run(workspace_id, position.id, JSON.stringify(position)),
    deletePosition: (id) => void deletePosition.run(workspace_id, id),
    // An insert that is ignored changes no rows, so a template that is already marked gives false.
    markSeeded: (template_id) => markSeeded.run(workspace_id, template_id).changes > 0,
    transaction: (write) => store.transaction(write),
  };
}

function placementsOf(store: Store, workspace_id: string): Placements {
  const get = store.prepare<{ position_id: string }>(
    "SELECT position_id FROM org_placements WHERE workspace_id = ? AND assignment_id = ?",
  );
  // The conflict is on the assignment id alone: an assignment has at most one place, and setting
  // another overwrites it. Assignment ids must therefore be unique across brands.
  const set = store.prepare(
    `INSERT INTO org_placements (workspace_id, assignment_id, position_id) VALUES (?, ?, ?)
     ON CONFLICT (assignment_id) DO UPDATE SET position_id = excluded.position_id`,
  );
  const list = store.prepare<{ assignment_id: string; position_id: string }>(
    "SELECT assignment_id, position_id FROM org_placements WHERE workspace_id = ?",
  );
  const move = store.prepare("UPDATE org_placements SET position_id = ? WHERE workspace_id = ? AND position_id = ?");
  return {
    get: (assignment_id) => get.get(workspace_id, assignment_id)?.position_id,
    set: (assignment_id, position_id) => void set.run(workspace_id, assignment_id, position_id),
    list: () => list.all(workspace_id),
    // The statement takes the new position first, hence `to` before `from`. With three assignments
    // placed in `from` it gives 3, with none 0.
    move: (from, to) => Number(move.run(to, workspace_id, from).changes),
  };
}
