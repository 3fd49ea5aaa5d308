import { randomUUID } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Migration } from "@plenvaro/core";
import { eventHash, type EventRow } from "@plenvaro/kernel";
import { IDENTITY_FILE } from "@plenvaro/api";
import { EVENTS_FILE } from "../../assembly/own-files.ts";
import {
  bringUpToDate,
  brandsIn,
  move,
  offThread,
  openCopy,
  readTable,
  validSqlite,
  verifyImported,
  walk,
} from "../../backup/index.ts";
import type { RowRules } from "../../backup/index.ts";
import { countCollisions, stagedIds } from "./collisions.ts";
import { deriveEventId, deriveId, reidSqliteFile, reidText, type IdMap } from "./reid.ts";

export interface Fitting {
  dataDir: string;
  staged: string;
  workspace_id: string;
  /** The brand is here already, and this is to stand beside it. */
  asCopy: boolean;
  importer_id: string;
  /** `live` is the file that holds what this server has in that store. */
  stores: { name: string; live: string; isShared: boolean; migrations: readonly Migration[]; rules: RowRules }[];
}

/** A shorter id could be an ordinary word in somebody's text. */
const SHORTEST_REPLACED = 8;

/** Checks the staged brand, and rewrites the ids in it that don't fit this server. Gives what it replaced. */
export function fitIn(fitting: Fitting, signal: AbortSignal): Promise<IdMap> {
  return offThread(import.meta.url, fitInNow, fitting, signal);
}

export async function fitInNow(fitting: Fitting): Promise<IdMap> {
  const { staged, workspace_id, asCopy, stores } = fitting;
  for (const { name, migrations } of stores) {
    if (!validSqlite(join(staged, name))) throw new Error(`包损坏：${name} 不是完好的数据库`);
    bringUpToDate(staged, name, migrations);
  }
  if (!brandsIn(staged).some(({ id }) => id === workspace_id)) throw new Error("包损坏：里面没有这个品牌");
  // Now, since chaining the log anew would hide a break.
  if (!verifyImported(staged, workspace_id).ok) throw new Error("包损坏：事件链对不上");

  const map: IdMap = { subs: samePeople(fitting), exact: new Map() };
  const salt = randomUUID();
  if (asCopy) map.subs.set(workspace_id, deriveId(workspace_id, salt));
  const shared = stores.filter(({ isShared }) => isShared);
  const collides = ({ name, live, rules }: Fitting["stores"][number]): boolean =>
    countCollisions(live, join(staged, name), rules, workspace_id) > 0;
  for (const { name, rules } of asCopy || shared.some(collides) ? shared : []) {
    for (const id of stagedIds(join(staged, name), rules, workspace_id)) {
      // One that is made from the brand's id follows it. Given another, a job's task would be set up a second time.
      if (id.includes(workspace_id) || id.length < SHORTEST_REPLACED) continue;
      const next = name === EVENTS_FILE ? deriveEventId(id, salt) : deriveId(id, salt);
      (/^\w+$/.test(id) ? map.exact : map.subs).set(id, next);
    }
  }
  if (map.subs.size + map.exact.size > 0) await rewriteAll(fitting, reidText(map));
  return map;
}

/**
 * By their id there, the ids here of the people who are known by their address. A brand's owner who isn't known is
 * taken to be the one who brings it, so that their cards and matters stay theirs.
 */
function samePeople({ dataDir, staged, workspace_id, importer_id }: Fitting): Map<string, string> {
  const peopleIn = (directory: string) =>
    readTable(join(directory, IDENTITY_FILE), "people", (db) => db.prepare("SELECT id, email FROM people").all()) ?? [];
  const here = peopleIn(dataDir);
  const [ids, byEmail] = [new Set(here.map(({ id }) => id)), new Map(here.map(({ id, email }) => [email, id]))];
  const same = new Map<string, string>();
  for (const { id, email } of peopleIn(staged)) {
    const known = ids.has(id) ? id : byEmail.get(email);
    if (known) same.set(String(id), String(known));
  }
  const owner_id = readTable(join(staged, IDENTITY_FILE), "workspaces", (db) =>
    String(db.prepare("SELECT json ->> '$.owner_id' AS id FROM workspaces WHERE id = ?").get(workspace_id)?.id),
  );
  if (owner_id && !same.has(owner_id) && ![...same.values()].includes(importer_id)) same.set(owner_id, importer_id);
  return new Map([...same].filter(([there, id]) => there !== id));
}

async function rewriteAll({ staged, stores }: Fitting, rewrite: (text: string) => string): Promise<void> {
  for (const { name } of stores) reidSqliteFile(join(staged, name), rewrite);
  if (stores.some(({ name }) => name === EVENTS_FILE)) chainAnew(join(staged, EVENTS_FILE));
  for (const { rel, abs } of await Array.fromAsync(walk(staged, ""))) {
    if (/\.jsonl?$/.test(rel)) writeFileSync(abs, rewrite(readFileSync(abs, "utf8")));
    if (rewrite(rel) !== rel) move(abs, join(staged, rewrite(rel)));
  }
}

/** The hashes cover the ids. */
function chainAnew(path: string): void {
  using db = openCopy(path);
  const update = db.prepare("UPDATE events SET prev_hash = ?, hash = ? WHERE id = ?");
  const lastHashes = new Map<string, string>();
  db.exec("BEGIN");
  for (const row of db
    .prepare("SELECT * FROM events ORDER BY id")
    .iterate() as Iterable<unknown> as Iterable<EventRow>) {
    const prev_hash = lastHashes.get(row.workspace_id) ?? null;
    const hash = eventHash({ ...row, prev_hash });
    update.run(prev_hash, hash, row.id);
    lastHashes.set(row.workspace_id, hash);
  }
  db.exec("COMMIT");
}
