import { openStore, type Store, type StoredRecords } from "@plenvaro/core";
import { SECRETARY_FILE, SECRETARY_MIGRATIONS } from "./migrations.ts";
import type { StoredProfile } from "./profile/profile.ts";
import type { AskedRecord } from "./questions/asked.ts";

type AskedColumns = Pick<AskedRecord, "workspace_id" | "person_id" | "asked_by">;

export interface AskedFilter extends Omit<AskedColumns, "asked_by"> {
  asked_by?: string | undefined;
  limit: number;
}

/**
 * Questions and answers are sealed. Profiles are not: one that a missing key had set aside would read as the defaults,
 * and show colleagues what its person has hidden.
 */
export class SecretaryStore {
  private readonly file: Store;
  private readonly asked: StoredRecords<AskedRecord, AskedColumns>;

  /** Without a file it lives in memory. */
  constructor(file: Store = openStore(SECRETARY_FILE, SECRETARY_MIGRATIONS)) {
    this.file = file;
    this.asked = file.records("asked", ({ workspace_id, person_id, asked_by }: AskedRecord) => ({
      workspace_id,
      person_id,
      asked_by,
    }));
  }

  getProfile(workspace_id: string, person_id: string): StoredProfile | undefined {
    const row = this.file
      .prepare<{ json: string }>("SELECT json FROM profiles WHERE workspace_id = ? AND person_id = ?")
      .get(workspace_id, person_id);
    return row && (JSON.parse(row.json) as StoredProfile);
  }

  putProfile(profile: StoredProfile): void {
    this.file
      .prepare("INSERT OR REPLACE INTO profiles (workspace_id, person_id, json) VALUES (?, ?, ?)")
      .run(profile.workspace_id, profile.person_id, JSON.stringify(profile));
  }

  getAsked(id: string): AskedRecord | undefined {
    return this.asked.get(id);
  }

  /** A record that is there already keeps its place in the list. */
  putAsked(record: AskedRecord): void {
    this.asked.put(record);
  }

  /** The newest first. */
  listAsked({ workspace_id, person_id, asked_by, limit }: AskedFilter): AskedRecord[] {
    const [byAsker, asker] = asked_by === undefined ? ["", []] : ["AND asked_by = ?", [asked_by]];
    const newest = `SELECT rowid FROM asked WHERE workspace_id = ? AND person_id = ? ${byAsker} ORDER BY rowid DESC LIMIT ?`;
    return this.asked.select(`rowid IN (${newest})`, workspace_id, person_id, ...asker, limit).reverse();
  }
}
