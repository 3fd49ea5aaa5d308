/*
 * Gathers what the owner sees about the storage: the kind and size of the database, the state of
 * the blobs, and which parts the environment fixes. The facts come from the opened backends and
 * the files on disk, not from the saved form. Trouble with the blobs is turned into missing
 * values, so the rest of the view still appears.
 */
import { statSync } from "node:fs";
import type { StorageView } from "@plenvaro/api/routes/upkeep/storage";
import { BLOB_URL_ENV, type BlobStore } from "@plenvaro/blob";
import { describeUrl } from "@plenvaro/core/sql";
import type { Server } from "../assembly/server.ts";
import { tierOf } from "../assembly/tier.ts";
import type { Storage } from "./feature.ts";
import { DATA_FILE, DATABASE_URL_ENV } from "./files.ts";

const GUIDE = "docs/storage.md";
const WHAT_MOVES = "这里的数据库只是业务记录和它们的密钥；卡片、事项、事件日志等始终是数据目录里的 SQLite 文件。";

/** What is really in use, whatever was saved. */
export async function currentStorage(server: Server, storage: Storage): Promise<StorageView> {
  const backends = await storage.open();
  const { databaseUrl } = backends;
  // The address of the database goes out only as the display form from `describeUrl`, and the
  // environment's settings only as yes or no, since the values themselves can hold a login.
  return {
    tier: tierOf(server),
    database: databaseUrl ? { kind: "postgres", display: describeUrl(databaseUrl).display } : sqliteView(server),
    note: WHAT_MOVES,
    blobs: await backends.read(({ blobs }) => blobsView(blobs)),
    last_backup_at: storage.lastBackupAt?.(),
    previous_backend_readonly_until: backends.state.read().previous_backend_readonly_until,
    env: { database: Boolean(server.env[DATABASE_URL_ENV]?.trim()), blobs: Boolean(server.env[BLOB_URL_ENV]) },
    compose_url: GUIDE,
  };
}

function sqliteView(server: Server): StorageView["database"] {
  if (server.mode === "memory") return { kind: "sqlite", display: "（内存，不落盘）" };
  // SQLite keeps recent writes in the "-wal" file until a checkpoint, so the main file alone would
  // show too little. Either file may be missing, which gives undefined here and counts as 0 in the
  // sum: 40960 bytes and no "-wal" make 40960.
  const sizes = ["", "-wal"].map((end) => statSync(server.pathOf(DATA_FILE) + end, { throwIfNoEntry: false })?.size);
  return { kind: "sqlite", display: server.directory, bytes: sizes.reduce((sum: number, size = 0) => sum + size, 0) };
}

/** The view is most needed while the storage fails, so it says what it can. */
async function blobsView(blobs: BlobStore): Promise<StorageView["blobs"]> {
  // Has three outcomes: undefined for a store without such a check, false also where the check
  // itself fails, and otherwise its answer.
  const reachable = await blobs.reachable?.().catch(() => false);
  // Only a definite false skips the count, so a store without a check is still asked. A count that
  // fails leaves undefined, which adds no fields to the view.
  const usage = reachable === false ? undefined : await blobs.usage().catch(() => undefined);
  return { ...blobs.describe(), ...usage, reachable };
}
