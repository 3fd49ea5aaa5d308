/*
 * Checks what a start does when the release brings new migrations: back up first, then migrate,
 * and leave a note if either step fails. `serverWithNote` returns the very array that its feature
 * holds, so a test changes the release by editing it and restarting. The last two tests call the
 * planning and the comparison of versions directly.
 */
import assert from "node:assert/strict";
import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { Migration } from "@plenvaro/core";
import type { Feature } from "@plenvaro/server";
import { startTestServer } from "@plenvaro/server/testing";
import { compareVersions, importWorkspace } from "../../src/backup/index.ts";
import { schemaVersionOf } from "../../src/backup/stores/store-file.ts";
import { planUpgrade } from "../../src/backup/upgrade/plan.ts";
import { readFailureNote } from "../../src/backup/upgrade/records.ts";
import { brandOf, directoryAt } from "./backup-kit.ts";

/** A server with one note, in a store that only a further brand has opened. Its release changes with `migrations`. */
async function serverWithNote(t: Parameters<typeof startTestServer>[0], env = {}) {
  const migrations: Migration[] = [{ version: 1, sql: "CREATE TABLE notes (text TEXT)" }];
  const notes: Feature = { name: "notes", files: { "notes.sqlite": { of: "brand", migrations } } };
  const server = await startTestServer(t, { features: [notes], env });
  const second = await server.addBrand();
  // A function and not a handle, because the store has to be opened anew after a restart.
  const store = () => brandOf(server, second).openStore("notes.sqlite");
  store().exec("INSERT INTO notes VALUES ('dear')");
  return {
    server,
    notes,
    migrations,
    store,
    path: join(server.dataDir, "brands", second.workspace_id, "notes.sqlite"),
  };
}

test("after a migration has failed, ten more starts leave its backup, and that restores", async (t) => {
  const { server, notes, migrations, store } = await serverWithNote(t);
  // With nothing to migrate, a restart makes no backup.
  await server.restart();
  assert.ok(!existsSync(join(server.dataDir, "backups")));

  // Version 2 succeeds and empties the table, then version 3 fails, so the data has already been
  // touched when the upgrade stops.
  migrations.push({ version: 2, sql: "DELETE FROM notes" }, { version: 3, sql: "DROP TABLE missing" });
  for (let start = 0; start < 11; start++) await assert.rejects(server.restart(), { code: "upgrade_failed" });
  const { stage, data_touched, backup = "" } = readFailureNote(server.dataDir) ?? {};
  assert.deepEqual([stage, data_touched], ["migrate", true]);
  // Later failed starts must neither add backups of the damaged data nor push out the first, which
  // alone still has the note.
  assert.equal(readdirSync(join(server.dataDir, "backups")).length, 1);

  // Back to the first migration only, as if the older release were installed again.
  migrations.length = 1;
  const directory = directoryAt(server.dataDir);
  await importWorkspace({ ...directory, features: [...directory.features, notes], pkg: backup, force: true });
  await server.restart();
  assert.equal(store().prepare("SELECT text FROM notes").get()?.text, "dear");
  assert.equal(readFailureNote(server.dataDir), undefined);
});

test("nothing migrates without a backup; with one, every brand's stores do at the start", async (t) => {
  const { server, migrations, path } = await serverWithNote(t);
  migrations.push({ version: 2, sql: "ALTER TABLE notes ADD at TEXT" });
  // `path` is a file, so no directory can be made below it. The backup fails, and the schema has
  // to stay at version 1.
  await assert.rejects(server.restart({ PLENVARO_BACKUP_DIR: join(path, "below-a-file") }), { code: "upgrade_failed" });
  const { stage, data_touched } = readFailureNote(server.dataDir) ?? {};
  assert.deepEqual([stage, data_touched, schemaVersionOf(path)], ["backup", false, 1]);
  await server.restart({ PLENVARO_BACKUP_DIR: "" });
  // The test never opens the store after the change, so version 2 shows that the start migrated
  // it.
  assert.deepEqual([readFailureNote(server.dataDir), schemaVersionOf(path)], [undefined, 2]);
});

test("what asks for a backup, and why", () => {
  const current = { "a.sqlite": 4, "b.sqlite": 2 };
  // Versions are compared with `current`. In the last case the release has changed too, but the
  // migrations are given as the reason, sorted by file name whatever the order of the input. An
  // unknown last release asks for a backup even when no version moves.
  const cases: [Record<string, number>, string | undefined, boolean, string][] = [
    [{}, undefined, false, "数据目录是空的，全新安装"],
    [current, "2.0.0", false, "没有要动数据的迹象"],
    [current, undefined, true, "这台机器上第一次跑升级闸，上一版是什么不知道"],
    [current, "1.0.0", true, "版本从 1.0.0 升到 2.0.0"],
    [{ "b.sqlite": 1, "a.sqlite": 3 }, "1.0.0", true, "迁移版本将前进：a.sqlite 3→4、b.sqlite 1→2"],
  ];
  for (const [versions, last, ...expected] of cases) {
    const state = last === undefined ? undefined : { release: last, at: "", versions };
    const { backupNeeded, reason } = planUpgrade({ versions, targets: current, state, release: "2.0.0" });
    assert.deepEqual([backupNeeded, reason], expected);
  }
});

test("the order of releases", () => {
  // Parts compare as numbers, so 10 comes after 9, and a beta comes before its release. A name
  // that is no version counts as 0.0.0.
  const cases = [
    ["0.2.3-beta.35", "0.2.3", -1],
    ["0.2.10", "0.2.9", 1],
    ["v1.0.0", "1.0.0", 0],
    ["1.0.0-beta.6", "1.0.0-rc.5", 1],
    ["next", "0.0.0", 0],
  ] as const;
  for (const [a, b, order] of cases) assert.equal(compareVersions(a, b), order, `${a} against ${b}`);
});
