import { randomUUID } from "node:crypto";
import type { MigrationStep, StorageForm } from "@plenvaro/api/routes/upkeep/storage";
import type { BlobStore } from "@plenvaro/blob";
import type { SqlExecutor } from "@plenvaro/core";
import { describeUrl } from "@plenvaro/core/sql";
import type { Server } from "../../assembly/server.ts";
import type { Backends } from "./backends.ts";
import { clearRecords, copyRecords, tablesOf } from "./copy-records.ts";
import { openDatabase } from "./database.ts";
import { bucketUrlOf, openBucket } from "./target.ts";

export interface Move {
  server: Server;
  backends: Backends;
  /** A database, a bucket or both. */
  target: StorageForm;
  signal: AbortSignal;
  onStep(step: MigrationStep): void;
}

const COPIERS = 4;

/**
 * Copies the records and the blobs, compares each with its original, and only then switches. Writes wait meanwhile, and
 * the old backends are never changed. A place that is in use already isn't copied: only its login is taken.
 */
export function moveBackends(move: Move): Promise<{ records: number; blobs: number }> {
  const { server, backends, target, signal } = move;
  return backends.withoutWrites(async (source) => {
    const { database_url } = target;
    const records = database_url ? await moveRecords(move, (await source.database()).driver, database_url) : 0;
    move.onStep("blobs");
    const bucketUrl = bucketUrlOf(target);
    const bucket = bucketUrl === undefined ? undefined : openBucket(bucketUrl, target, { clock: server.clock });
    const blobs = bucket ? await moveBlobs(source.blobs, bucket, signal) : 0;
    signal.throwIfAborted();
    move.onStep("switch");
    await backends.switchTo(target);
    return { records, blobs };
  });
}

async function moveRecords({ server, backends, signal }: Move, source: SqlExecutor, url: string): Promise<number> {
  const { driver } = await openDatabase({ url }, server);
  try {
    const { databaseUrl, state } = backends;
    if (databaseUrl && describeUrl(databaseUrl).display === describeUrl(url).display) return 0;
    const { unfinished_move = randomUUID() } = state.read();
    state.write({ ...state.read(), unfinished_move });
    return await driver.transaction(async (target) => {
      await claim(target, unfinished_move);
      return copyRecords(source, target, signal);
    });
  } finally {
    await driver.close();
  }
}

/** Clears what an earlier attempt of this move has left. Anybody else's records are never overwritten. */
async function claim(target: SqlExecutor, move_id: string): Promise<void> {
  await target.exec("CREATE TABLE IF NOT EXISTS _moves (id TEXT PRIMARY KEY)");
  const isOurs = (await target.prepare("SELECT 1 FROM _moves WHERE id = ?").get(move_id)) !== undefined;
  if (isOurs) await clearRecords(target);
  for (const table of await tablesOf(target)) {
    if (await target.prepare(`SELECT 1 FROM "${table}" LIMIT 1`).get()) {
      throw new Error("这个库里已经有 Plenvaro 的数据，不会覆盖它：请换一个空库");
    }
  }
  await target.exec("DELETE FROM _moves");
  await target.prepare("INSERT INTO _moves (id) VALUES (?)").run(move_id);
}

async function moveBlobs(source: BlobStore, bucket: BlobStore, signal: AbortSignal): Promise<number> {
  // Also without a blob to copy, a bucket that refuses the login must not be switched to.
  await bucket.list("");
  if (source.describe().display === bucket.describe().display) return 0;
  const entries = await source.list("");
  const pending = entries.values();
  const failures: unknown[] = [];
  const copy = async (): Promise<void> => {
    for (const { key } of pending) {
      if (signal.aborted || failures.length > 0) return;
      await source.copyTo(bucket, key).catch((error: unknown) => failures.push(error));
    }
  };
  await Promise.all(Array.from({ length: COPIERS }, copy));
  if (failures.length > 0) throw failures[0];
  return entries.length;
}
