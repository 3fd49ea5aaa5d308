/*
 * Runs real servers on scratch directories and takes their data through export, import, restore
 * and pruning. Most tests write something recognisable, make a package, change or damage
 * something, and then check both what came back and what stayed as it was. An import needs the
 * directory to itself, so a server is stopped before its files are imported over or compared, and
 * started again to see the result. The last test checks the declarations of the stores instead,
 * since the export relies on them to tell one brand's rows from another's.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import { systemClock } from "@plenvaro/core";
import { requestRestore } from "@plenvaro/server";
import { Computer, dataOf, scratchDirectory, startTestServer } from "@plenvaro/server/testing";
import {
  exportSourceOf,
  exportWorkspace,
  filesOf,
  importWorkspace,
  sharedTablesOf,
  swapIn,
  tablesOf,
  undeclaredIn,
  verifyPackage,
} from "../../src/backup/index.ts";
import { writePackage } from "../../src/backup/package/write-package.ts";
import { decide, WINDOW_MS } from "../cards/card-kit.ts";
import { backUp, brandOf, contentsOf, directoryAt, KEY, propose, startSample } from "./backup-kit.ts";

test("a backup taken while two brands decide cards comes back through the program, and nothing leaves twice", async (t) => {
  const source = await startSample(t);
  const people = [source.owner, await source.addBrand()];
  const approved: string[] = [];
  for (const person of people) {
    brandOf(source, person).secrets.put("shop", { token: `of ${person.workspace_id}` });
    await brandOf(source, person).blobs.put("logo", Buffer.from(person.workspace_id));
    // Approved but not yet carried out when the backup starts. These are the cards that could
    // leave twice, once from the source and once from the copy.
    approved.push(await propose(person, "Approved before the backup."));
    await dataOf(decide(person, approved.at(-1) ?? ""));
  }
  // Both loops read this flag on each round, so they go on writing for as long as the export runs.
  const state = { isDone: false };
  const deciding = people.map(async (person) => {
    for (let n = 0; !state.isDone; n++) await decide(person, await propose(person, `Number ${n}.`));
  });
  // `finally` also ends the loops when the export fails; otherwise they would run on and the test
  // would hang.
  const { out, brands } = await backUp(source.owner).finally(() => (state.isDone = true));
  await Promise.all(deciding);
  assert.equal(brands, 2);

  const computer = new Computer(t);
  const importInto = (dataDir: string, pkg: string) => computer.run(["import", pkg], { PLENVARO_DATA_DIR: dataDir });
  // The source server is still running, so an import into its directory has to be refused.
  await importInto(source.dataDir, out).waitForOutput(/(正被另一个 Plenvaro 服务使用)/);
  const imported = importInto(computer.dataDir, out);
  await imported.waitForOutput(/(启动时要用原来的密钥)/);
  await imported.kill();
  // The package brings no key file, which is why the import says that the original key is needed.
  // `startSample` supplies the same `KEY`, so the secrets can be read below.
  assert.ok(
    !existsSync(join(computer.dataDir, "keys.json")) && !existsSync(join(computer.dataDir, "idempotency.sqlite")),
  );

  const restored = await startSample(t, { PLENVARO_DATA_DIR: computer.dataDir });
  // Moves past the window after which an approved card would be carried out, so that anything
  // still due to leave would have left by now.
  await restored.advance(WINDOW_MS);
  for (const [index, person] of people.entries()) {
    const { cards, secrets, blobs } = brandOf(restored, person);
    assert.deepEqual(secrets.get("shop"), { token: `of ${person.workspace_id}` });
    assert.equal(String((await blobs.get("logo"))?.bytes), person.workspace_id);
    // The copy cannot know whether the source carried the card out after the backup. The attempt
    // is therefore closed as "unknown" and not repeated.
    assert.equal(cards.require(approved[index] ?? "").apply?.attempts.at(-1)?.result, "unknown");
    assert.deepEqual(cards.list({ state: ["applied", "approved"] }), []);
    assert.deepEqual(restored.inside.eventLog.verifyChain(person.workspace_id), { ok: true });
  }
  await restored.stop();

  // A second reader checks the archive independently of the program's own code. Where it is not
  // installed, `spawnSync` sets `error` and the test only notes it.
  const witness = spawnSync("unzip", ["-tq", out]);
  if (witness.error) t.diagnostic("skipped the witness: unzip is not installed");
  else assert.equal(witness.status, 0);
});

test("a damaged package is refused and changes nothing; a sound one needs force, and keeps what it replaces", async (t) => {
  const server = await startSample(t);
  await propose(server.owner, "Before.");
  const { out } = await backUp(server.owner);
  // Exists in the directory but not in the package, so its absence later proves that the restore
  // took place.
  const later = await propose(server.owner, "After.");
  await server.stop();
  const [directory, scratch] = [directoryAt(server.dataDir), scratchDirectory(t)];
  const before = await contentsOf(server.dataDir);

  const flipped = readFileSync(out);
  // The first match is the name in front of the entry's data, and 200 bytes on lies within that
  // data. Flipping the lowest bit keeps the length, so only a check of the content can notice it.
  const place = flipped.indexOf("data/txn.sqlite") + 200;
  flipped.writeUInt8(flipped.readUInt8(place) ^ 1, place);
  writeFileSync(join(scratch, "flipped.zip"), flipped);
  // Every hash in it is right, but the log that the manifest tells of is not in it.
  const identity = {
    rel: "identity.sqlite",
    abs: join(server.dataDir, "identity.sqlite"),
    bytes: 0,
    kind: "sqlite",
  } as const;
  const head = { purpose: "backup", workspace_id: server.owner.workspace_id, created_at: server.now() } as const;
  await writePackage({ out: join(scratch, "no-log.zip"), entries: [identity], staging: server.dataDir, head });

  // With `force` set, a directory that is not empty is no reason to refuse, so the refusal must
  // come from the damage.
  await assert.rejects(importWorkspace({ ...directory, pkg: join(scratch, "flipped.zip"), force: true }), {
    code: "bad_package",
  });
  await assert.rejects(verifyPackage(join(scratch, "no-log.zip"), server.dataDir), /事件日志不完整/);
  await assert.rejects(importWorkspace({ ...directory, pkg: out }), { code: "directory_not_empty" });
  // Compared byte for byte after all three refusals, so a partial write by any of them would show.
  assert.deepEqual(await contentsOf(server.dataDir), before);

  // This only leaves a request; the restore itself happens during the restart.
  requestRestore({ dataDir: server.dataDir, backup: out, clock: systemClock });
  await server.restart();
  assert.equal(brandOf(server, server.owner).cards.get(later), undefined);
  const [kept = ""] = readdirSync(join(server.dataDir, "replaced"));
  assert.deepEqual(readFileSync(join(server.dataDir, "replaced", kept, "txn.sqlite")), before.get("txn.sqlite"));
  // If the request outlived its restore, the second restart would go back to the package again and
  // lose this card.
  const again = await propose(server.owner, "The request is carried out once.");
  await server.restart();
  assert.ok(brandOf(server, server.owner).cards.get(again));
});

test("the next start finishes an import that broke off between its files", async (t) => {
  const server = await startSample(t);
  await server.stop();
  const [from, blobDir] = [join(server.dataDir, "staging", "x"), join(scratchDirectory(t), "blobs")];
  mkdirSync(join(from, "blobs"), { recursive: true });
  writeFileSync(join(from, "blobs", "one"), "blob");
  writeFileSync(join(from, "sample-peer.json"), "new");
  // A plain file stands where the blob directory must go, so the swap fails partway and leaves its
  // work in staging.
  writeFileSync(blobDir, "in the way");
  await assert.rejects(swapIn(server.dataDir, { from, names: ["sample-peer.json"], blobDir, brands: [] }, systemClock));
  rmSync(blobDir);
  // Nothing tells the server of the broken import: it has to find what is left in its own data
  // directory.
  await server.restart();
  assert.equal(readFileSync(join(blobDir, "one"), "utf8"), "blob");
  assert.equal(readFileSync(join(server.dataDir, "sample-peer.json"), "utf8"), "new");
});

test("pruning spares the new package when the clock was set back, other files, and all after a failure", async (t) => {
  const outDir = scratchDirectory(t);
  const server = await startSample(t, { PLENVARO_BACKUP_DIR: outDir });
  // Dated well ahead, as if the clock had since been set back. By date alone the new package would
  // be the oldest and the first to go.
  const own = ["2031", "2032", "2033"].map(
    (year) => `plenvaro-${server.owner.workspace_id}-${year}0101T000000000Z.zip`,
  );
  // The first differs from the brand's own names only by an "x" after the id, so a loose prefix
  // match would delete it. The second is a backup made by an upgrade.
  const others = [
    `plenvaro-${server.owner.workspace_id}x-20200101T000000000Z.zip`,
    "upgrade-20200101T000000000Z-from-0.1.0.zip",
  ];
  for (const name of [...own, ...others]) writeFileSync(join(outDir, name), "");

  assert.equal((await (await server.addPerson()).post("/v1/backup/export")).status, 403);
  // A link to a directory in place of a file makes the export fail. With `keep: 1`, pruning before
  // the package is complete would already have deleted older ones.
  symlinkSync(outDir, join(server.dataDir, "sample-peer.json"));
  assert.match((await server.owner.post("/v1/backup/export", { keep: 1 })).error?.message ?? "", /读不了.*sample-peer/);
  rmSync(join(server.dataDir, "sample-peer.json"));
  const tooFull = {
    ...exportSourceOf(server.inside),
    workspace_id: "",
    out: join(outDir, "x.zip"),
    freeBytes: async () => 1,
  };
  await assert.rejects(exportWorkspace(tooFull), { code: "no_space" });
  // The three own and two other files: nothing pruned, and no half-written package left behind.
  assert.equal(readdirSync(outDir).length, 5);

  const { out, kept, pruned } = await backUp(server.owner, { keep: 2 });
  // The new package counts towards the two, so of the old ones only 2033 stays.
  assert.deepEqual([kept, pruned], [2, own.slice(0, 2)]);
  assert.deepEqual(readdirSync(outDir).sort(), [basename(out), ...own.slice(2), ...others].sort());
  // Zero is raised to one, or the backup would delete itself.
  assert.equal((await backUp(server.owner, { keep: 0 })).kept, 1);
});

test("a cloud copy holds one brand, open and without credentials; at home it replaces only that brand", async (t) => {
  const home = await startSample(t);
  const second = await home.addBrand();
  const [other, own] = [await propose(home.owner, "Stays at home."), await propose(second, "Goes to the cloud.")];
  brandOf(home, second).secrets.put("shop", { token: "secret" });
  for (const person of [home.owner, second]) await brandOf(home, person).blobs.put("logo", Buffer.from("logo"));
  const scratch = scratchDirectory(t);
  // Used in both directions, up from home and down from the hosted copy, with the same brand.
  const copyOf = (server: typeof home, name: string) =>
    exportWorkspace({
      ...exportSourceOf(server.inside),
      workspace_id: second.workspace_id,
      purpose: "cloud",
      out: join(scratch, name),
    });

  const dataDir = join(scratch, "hosted");
  await importWorkspace({ ...directoryAt(dataDir), pkg: (await copyOf(home, "up.zip")).out });
  const contents = await contentsOf(dataDir);
  // Searching the raw bytes finds the card's text, which shows that it is stored open. The same
  // search then shows that neither the other brand's id nor its card came along.
  const all = Buffer.concat([...contents.values()]);
  assert.ok(all.includes("Goes to the cloud.") && !contents.has("secrets.sqlite"));
  assert.ok(!all.includes(other) && !all.includes(home.owner.workspace_id));

  // A different key works here because nothing in the package was sealed with the one used at
  // home.
  const hosted = await startSample(t, { PLENVARO_DATA_DIR: dataDir, PLENVARO_SECRETS_KEY: "cd".repeat(32) });
  assert.equal(hosted.owner.workspace_id, second.workspace_id);
  await dataOf(decide(hosted.owner, own));
  await hosted.advance(WINDOW_MS);
  const { out } = await copyOf(hosted, "down.zip");
  await hosted.stop();
  await home.stop();
  // No `force`, although the directory is not empty: a package of one brand replaces only that
  // brand.
  await importWorkspace({ ...directoryAt(home.dataDir), pkg: out });
  await home.restart();
  assert.equal(brandOf(home, second).cards.require(own).state, "applied");
  // The card was carried out once, in the hosted copy, and home must not do it again.
  assert.equal((await dataOf(second.get<unknown[]>("/v1/sample/journal"))).length, 1);
  assert.deepEqual(brandOf(home, second).secrets.get("shop"), { token: "secret" });
  assert.equal(brandOf(home, home.owner).cards.require(other).state, "pending");
  assert.deepEqual(home.inside.eventLog.verifyChain(second.workspace_id), { ok: true });
});

test("every table of a shared store moves with its brand, or is said to stay; an undeclared file is found", async (t) => {
  const server = await startTestServer(t, { env: KEY });
  const files = filesOf(server.inside.features);
  for (const [name, { of, migrations, brandRows = {} }] of files) {
    if (of !== "shared" || !migrations || brandRows === false) continue;
    using db = new DatabaseSync(":memory:");
    for (const { sql } of migrations) db.exec(sql);
    // A table is accounted for when its brand rows can be derived or when `brandRows` names it. A
    // new table that is neither makes this test fail.
    const named = new Set([...sharedTablesOf(db, brandRows).map(({ table }) => table), ...Object.keys(brandRows)]);
    assert.deepEqual(
      tablesOf(db).filter((table) => !named.has(table.name)),
      [],
      `\`brandRows\` of ${name}`,
    );
    // The rows found do not matter. Running the query shows that each `keep` is valid SQL for the
    // migrated schema and takes `ws`.
    for (const { table, keep } of sharedTablesOf(db, brandRows))
      db.prepare(`SELECT 1 FROM ${table} WHERE ${keep}`).all({ ws: "" });
  }
  writeFileSync(join(server.dataDir, "stray.json"), "");
  assert.deepEqual(undeclaredIn(server.dataDir, files), ["stray.json"]);
  rmSync(join(server.dataDir, "stray.json"));
});
