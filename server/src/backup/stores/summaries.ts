import { join } from "node:path";
import { verifyRows, type EventRow } from "@plenvaro/kernel";
import { readTable } from "./store-file.ts";

// The names are spelled out, since their owners' modules would be loaded into every thread that copies a store.
const EVENTS = "events.db";
const IDENTITY = "identity.sqlite";

/** How far a brand's log reaches. */
export interface ChainSummary {
  count: number;
  first_id?: string | undefined;
  last_id?: string | undefined;
  last_hash?: string | undefined;
}

export type ImportVerdict = { ok: true; events: number } | { ok: false; events: 0; broken_at: string; reason: string };

export function chainOf(dir: string, workspace_id: string): ChainSummary {
  const row = readTable(join(dir, EVENTS), "events", (db) =>
    db
      .prepare(
        `SELECT count(*) AS count, min(id) AS first_id, max(id) AS last_id,
           (SELECT hash FROM events WHERE workspace_id = :ws ORDER BY id DESC LIMIT 1) AS last_hash
         FROM events WHERE workspace_id = :ws`,
      )
      .get({ ws: workspace_id }),
  );
  return row?.count ? ({ ...row } as unknown as ChainSummary) : { count: 0 };
}

/** The live keys of data subjects. */
export function keyringOf(dir: string): { subjects: number; wrapped: number; plain: number } {
  const row = readTable(join(dir, "data.db"), "_subject_keys", (db) =>
    db
      .prepare("SELECT count(*) AS live, total(wrapped <> 0) AS wrapped FROM _subject_keys WHERE key IS NOT NULL")
      .get(),
  );
  const [subjects, wrapped] = [Number(row?.live ?? 0), Number(row?.wrapped ?? 0)];
  return { subjects, wrapped, plain: subjects - wrapped };
}

export function secretsOf(dir: string): { records: number; encrypted: true } {
  const row = readTable(join(dir, "secrets.sqlite"), "secrets", (db) =>
    db.prepare("SELECT count(*) AS records FROM secrets").get(),
  );
  return { records: Number(row?.records ?? 0), encrypted: true };
}

/** Oldest first. */
export function brandsIn(dir: string): { id: string; name: string }[] {
  const rows = readTable(join(dir, IDENTITY), "workspaces", (db) =>
    db
      .prepare("SELECT id, coalesce(json ->> '$.brand.name', json ->> '$.name') AS name FROM workspaces ORDER BY rowid")
      .all(),
  );
  return (rows ?? []).map(({ id, name }) => ({ id: String(id), name: String(name ?? "") }));
}

/** Follows a brand's hash chain. A log that was cut short holds too: compare it with what it should reach. */
export function verifyImported(dataDir: string, workspace_id: string): ImportVerdict {
  const verdict = readTable(join(dataDir, EVENTS), "events", (db) => {
    const rows = db.prepare("SELECT * FROM events WHERE workspace_id = ? ORDER BY id").iterate(workspace_id);
    return verifyRows(rows as Iterable<unknown> as Iterable<EventRow>);
  });
  return verdict?.ok === false ? { ...verdict, events: 0 } : { ok: true, events: chainOf(dataDir, workspace_id).count };
}
