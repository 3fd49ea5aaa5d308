import { join } from "node:path";
import { IDENTITY_FILE } from "@plenvaro/api";
import { BRANDS_DIRECTORY, ROLES_FILE, STARTUP_FILE } from "../../assembly/own-files.ts";
import { readRecord } from "../directory/layout.ts";
import { readTable } from "./store-file.ts";

/** The startup brand, as a start will find it. Nothing where there is none, or the files can't be read. */
export function workspaceIdOf(dataDir: string): string | undefined {
  try {
    const assignment_id = String(readRecord(join(dataDir, STARTUP_FILE))?.assignment_id);
    const row =
      readTable(join(dataDir, ROLES_FILE), "assignments", (db) =>
        db.prepare("SELECT workspace_id AS id FROM assignments WHERE id = ?").get(assignment_id),
      ) ??
      readTable(join(dataDir, IDENTITY_FILE), "workspaces", (db) =>
        db.prepare("SELECT id FROM workspaces ORDER BY rowid LIMIT 1").get(),
      );
    return row && String(row.id);
  } catch {
    // A damaged store is for the backup to fail on, which names it.
    return undefined;
  }
}

/** Where a brand keeps its own files, relative to the data directory. */
export function placeOf(dataDir: string, workspace_id: string): string {
  return workspace_id === workspaceIdOf(dataDir) ? "" : `${BRANDS_DIRECTORY}/${workspace_id}/`;
}
