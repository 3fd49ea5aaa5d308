/*
 * Exercises export and import of a brand from end to end, mostly with two servers in one process
 * that differ in keys or in the brands they hold. A test exports on one server, imports the files
 * on the other or on the same one, restarts, and then looks into the brand through HTTP or
 * directly through its stores. The restart matters: what was imported is looked at after it. Other
 * tests rebuild or patch the package by hand to see what the reader refuses and what it leaves
 * behind.
 */
import assert from "node:assert/strict";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { BrandMoveSize, BrandPackagesView } from "@plenvaro/api";
import { DAY_MS } from "@plenvaro/contracts/durations";
import type { ScheduledTask } from "@plenvaro/schedule/scheduling";
import { dataOf, scratchDirectory, startTestServer, type Client } from "@plenvaro/server/testing";
import { automation } from "../../src/automation/feature.ts";
import { openCopy } from "../../src/backup/index.ts";
import { extractTo, openPackage } from "../../src/brand-move/container/read-container.ts";
import { writeContainer, type EntrySource } from "../../src/brand-move/container/write-container.ts";
import { addAgent, REMINDER } from "../automation/kit.ts";
import { brandOf, propose, startSample } from "../backup/backup-kit.ts";
import { decide, WINDOW_MS } from "../cards/card-kit.ts";
import { addContact, blobsOf, contactsOf, crm, textOfBlob } from "../storage/storage-kit.ts";
import { ended, ownerIn, resultOf } from "./move-kit.ts";
import { setTask } from "../schedule/kit.ts";

const titlesOf = async (person: Client) => JSON.stringify(await dataOf(person.get("/v1/matters")));

test("a brand moves to a server that has another, under another key", async (t) => {
  // The servers have different secrets keys, so a secret that can be read on the target must have
  // been encrypted anew on the way.
  const [source, target] = [await startSample(t), await startSample(t, { PLENVARO_SECRETS_KEY: "cd".repeat(32) })];
  const moving = await source.addBrand("Lumen");
  const { workspace_id } = moving;
  // One card is still undecided at the export. The other is approved, but no time passes before
  // the export, so its undo window is still running when the brand leaves.
  const [open, approved] = [await propose(moving, "Still open."), await propose(moving, "Approved at the old place.")];
  await dataOf(decide(moving, approved));
  await dataOf(moving.post("/v1/matters", { title: "Spring launch" }));
  brandOf(source, moving).secrets.put("shop", { token: "s3cret-token" });
  await brandOf(source, moving).blobs.put("logo", Buffer.from("picture"), { subject_ref: "ann", filename: "logo.png" });
  const [staying, resident] = [await propose(source.owner, "Stays."), await propose(target.owner, "Was here.")];
  // Kept as a snapshot, to compare with the resident brand's card after the import.
  const before = brandOf(target, target.owner).cards.require(resident);

  const size = await dataOf(moving.get<BrandMoveSize>("/v1/brand-move/size"));
  assert.deepEqual([size.brand_name, size.secrets_count, size.media_files], ["Lumen", 1, 1]);
  const { files } = await resultOf(moving, "export", { password: "correct" });
  const bytes = Buffer.concat(files.map((file) => readFileSync(file)));
  // The secret must not be legible in the package, and the id of a card from the source's other
  // brand must not appear at all.
  assert.ok(!bytes.includes("s3cret-token") && !bytes.includes(staying));
  // No password is sent: what the package contains and whether the brand exists here can be told
  // without one.
  const view = await dataOf(target.owner.post<BrandPackagesView>("/v1/brand-move/inspect", { files }));
  assert.deepEqual([view.has_info, view.has_media, view.compat, view.existing], [true, true, "same", undefined]);

  assert.equal((await (await target.addPerson()).post("/v1/brand-move/import", { files })).status, 403);
  const refused = await target.owner.post("/v1/brand-move/import", { files, password: "mistaken" });
  assert.equal(refused.error?.message, "密码不对（或包被改过）");
  // The restart shows that the refused import left nothing behind that would be taken up at the
  // next start.
  await target.restart();
  assert.deepEqual(target.inside.brands.ids(), [target.owner.workspace_id]);

  assert.ok((await resultOf(target.owner, "import", { files, password: "correct" })).restart_required);
  await target.restart();
  // A plain move keeps the workspace id, so the source's client still identifies the brand on the
  // target. Requests need a session issued there, hence ownerIn.
  const [arrived, owner] = [brandOf(target, moving), ownerIn(target, workspace_id)];
  assert.deepEqual(arrived.secrets.get("shop"), { token: "s3cret-token" });
  assert.equal(Buffer.from((await arrived.blobs.get("logo"))?.bytes ?? []).toString(), "picture");
  assert.match(await titlesOf(owner), /Spring launch/);
  await dataOf(decide(owner, open));
  await target.advance(WINDOW_MS);
  // The card decided on the target is carried out once its window has passed. The approval given
  // at the source is not acted on here and ends as apply_failed.
  assert.deepEqual(
    [open, approved].map((id) => arrived.cards.require(id).state),
    ["applied", "apply_failed"],
  );
  assert.deepEqual(target.inside.eventLog.verifyChain(workspace_id), { ok: true });
  assert.deepEqual(brandOf(target, target.owner).cards.require(resident), before);
  // The staging directory has to be gone once the import has been taken up.
  assert.ok(!existsSync(join(target.dataDir, "brand-import")));
});

test("a brand that is here is copied under new ids, with its chain and its search, or replaced in its place", async (t) => {
  const server = await startSample(t);
  const { owner } = server;
  const card = await propose(owner, "Once in each brand.");
  const second = await server.addBrand();
  // A function rather than a value, because the store has to be fetched again after each restart.
  const knowledge = () => server.inside.openStore("knowledge.sqlite");
  // Asks the schema which columns must be given a value, so the row can be inserted without naming
  // the columns of the table here. Each gets the workspace id, which also puts the fact into the
  // owner's brand.
  const columns = knowledge()
    .prepare<{ name: string }>(
      "SELECT name FROM pragma_table_info('memory_facts') WHERE \"notnull\" AND dflt_value IS NULL AND NOT pk",
    )
    .all();
  knowledge()
    .prepare(
      `INSERT INTO memory_facts (${columns.map(({ name }) => name).join()}) VALUES (${columns.map(() => "?").join()})`,
    )
    .run(...columns.map(() => owner.workspace_id));
  // last_insert_rowid() holds for one connection and its latest insert, so nothing may be inserted
  // between these two statements. It ties the search entry to the fact just written.
  knowledge().prepare("INSERT INTO memory_facts_fts (rowid, text) VALUES (last_insert_rowid(), 'lantern')").run();
  const { files } = await resultOf(owner, "export", { parts: ["info"] });
  // The brand is already here, and without a choice between copy and replace the import is
  // refused.
  assert.equal((await owner.post("/v1/brand-move/import", { files })).error?.code, "conflict");

  const { workspace_id } = await resultOf(owner, "import", { files, existing: "copy" });
  await server.restart();
  const [copied] = brandOf(server, { workspace_id }).cards.list({ state: ["pending"] });
  assert.ok(copied && copied.id !== card);
  await dataOf(decide(ownerIn(server, workspace_id), copied.id));
  // Checked after a decision in the copy, so the chain has to hold for the events that came along
  // and for what follows them.
  assert.deepEqual(server.inside.eventLog.verifyChain(workspace_id), { ok: true });
  // The join goes by row number, so a search entry that still pointed at the original's row would
  // show the owner's workspace twice instead of one row for each brand.
  const found = knowledge()
    .prepare("SELECT workspace_id FROM memory_facts_fts('lantern') AS hit JOIN memory_facts ON seq = hit.rowid")
    .all();
  assert.deepEqual(
    found.map((row) => row.workspace_id),
    [owner.workspace_id, workspace_id],
  );

  // Proposed after the export, so it is missing from the package. Replacing has to remove it,
  // while the earlier card returns as pending under its old id.
  const later = await propose(owner, "After the export.");
  await resultOf(owner, "import", { files, existing: "replace" });
  await server.restart();
  assert.deepEqual(
    [card, later].map((id) => brandOf(server, owner).cards.get(id)?.state),
    ["pending", undefined],
  );
  // Replacing keeps the owner's workspace id and adds no fourth brand, and the second brand is
  // still there.
  assert.deepEqual(server.inside.brands.ids(), [owner.workspace_id, second.workspace_id, workspace_id]);
});

test("a forged package writes neither outside the staging directory nor into another brand", async (t) => {
  const [source, target, scratch] = [await startSample(t), await startSample(t), scratchDirectory(t)];
  // Exported without a password, so the entries can be unpacked and edited below.
  const [file = ""] = (await resultOf(source.owner, "export", { parts: ["info"] })).files;
  const pkg = await openPackage(file);
  const victim = target.owner.workspace_id;
  const entryOf = (path: string, bytes: Buffer): EntrySource => ({
    path,
    bytes: bytes.length,
    pipeTo: async (sink) => sink(bytes),
  });
  const importForged = async (rolesSql: string, ...more: EntrySource[]) => {
    // Unpacks from the original package on each call, so an edit from an earlier forgery doesn't
    // carry over into the next one.
    for (const { path } of pkg.header.entries) await extractTo(pkg, path, join(scratch, path));
    // The block ends the life of the `using` handle, so the database is closed before its bytes
    // are read below. Without it the file could be read while still open.
    {
      using roles = openCopy(join(scratch, "files/roles.sqlite"));
      roles.exec(rolesSql);
    }
    const entries = pkg.header.entries.map(({ path }) => entryOf(path, readFileSync(join(scratch, path))));
    await writeContainer(join(scratch, "forged"), pkg.header, [...entries, ...more]);
    return ended(target.owner, "import", { files: [join(scratch, "forged")] });
  };

  // The path leaves files with its first step up and climbs two more levels, so it would land
  // above the directory the entries are unpacked in.
  assert.match(
    (await importForged("", entryOf("files/../../../keys.json", Buffer.from("{}")))).error ?? "",
    /不合法的路径/,
  );
  // Changes the workspace only inside the JSON. The column still names the source brand, and this
  // disagreement is what gets the package refused.
  const lying = `UPDATE assignments SET json = json_set(json, '$.workspace_id', '${victim}')`;
  assert.match((await importForged(lying)).error ?? "", /别的品牌的记录/);
  // Now the column agrees with the JSON, and the job finishes. The count below shows that the row
  // still didn't reach the other brand, which keeps its single assignment.
  assert.equal((await importForged(`${lying}, workspace_id = '${victim}'`)).state, "finished");
  await target.restart();
  assert.equal(target.inside.roles.assignments.listByWorkspace(victim).length, 1);
});

test("what is wrong with a package is named, and a damaged entry leaves no file", async (t) => {
  const [server, scratch] = [await startSample(t), scratchDirectory(t)];
  const [file = ""] = (await resultOf(server.owner, "export", { parts: ["info"] })).files;
  const [sound, path] = [readFileSync(file), join(scratch, "package")];
  // Overwrites bytes in place and keeps the length, so a patched package isn't mistaken for a
  // truncated one.
  const patched = (at: number, ...bytes: number[]) =>
    Buffer.concat([sound.subarray(0, at), Buffer.from(bytes), sound.subarray(at + bytes.length)]);
  // The first two are cut short, at the front part and at the very end. The others keep their full
  // length and differ in one spot each, so each message can be traced to the bytes that were
  // changed.
  const cases: [Buffer, string][] = [
    [sound.subarray(0, 15), "包不完整（文件被截断）"],
    [sound.subarray(0, -5), "包不完整（文件被截断）"],
    [patched(0, 0), "这不是 Plenvaro的品牌数据包"],
    [patched(11, 9), "这个包是更新版本的Plenvaro导出的，请先升级Plenvaro"],
    [patched(12, 0, 0, 0, 0), "包头损坏"],
    [patched(sound.indexOf(server.owner.workspace_id), 120), "包头损坏"],
  ];
  for (const [bytes, message] of cases) {
    writeFileSync(path, bytes);
    assert.equal((await server.owner.post("/v1/brand-move/inspect", { files: [path] })).error?.message, message);
  }
  // Hits the first database in the package, which is legible because no password was given. The
  // header stays intact, so the package opens and the damage only shows when the entry is
  // extracted.
  writeFileSync(path, patched(sound.indexOf("SQLite format 3"), 0));
  const pkg = await openPackage(path);
  await assert.rejects(extractTo(pkg, pkg.header.entries[0]?.path ?? "", join(scratch, "out")), /的校验对不上/);
  assert.ok(!existsSync(join(scratch, "out")));

  // One character short of six, a relative path, and a folder beneath something that is a file and
  // so can't be created.
  const refusals = [
    [{ password: "12345" }, "导出密码至少 6 位"],
    [{ out_dir: "here" }, "导出文件夹要写完整路径"],
    [{ out_dir: `${path}/x` }, `这个文件夹建不出来：${path}/x`],
  ] as const;
  for (const [body, message] of refusals)
    assert.equal((await server.owner.post("/v1/brand-move/export", body)).error?.message, message);
});

test("a copied brand has each job once, and doesn't repeat what its original may have fired since", async (t) => {
  const server = await startSample(t);
  const { owner } = server;
  const { matter_id } = await (await addAgent(t, owner))("提醒我看库存", "schedule_create", REMINDER);
  const { person_id, assignment_id } = owner;
  const seed = { person_id, assignment_id, matter_id, role_id: "common.owner", title: "一次", prompt: "看库存" };
  // Due once, 60 seconds from now, so it has not fired when the brand is exported.
  await (await brandOf(server, owner).use(automation)).seed({ ...seed, selector: { after_seconds: 60 } });
  await setTask(owner, "盘点");
  await server.advance(0);
  const { files } = await resultOf(owner, "export", { parts: ["info"] });
  const { workspace_id } = await resultOf(owner, "import", { files, existing: "copy" });
  // The import happens before the downtime, so original and copy both miss the same due times and
  // both have to catch up at the next start.
  await server.stayDownFor(DAY_MS);
  await server.advance(0);

  const tasksOf = (person: Client) => dataOf(person.get<ScheduledTask[]>("/v1/schedules?scope=workspace"));
  const [original, copied] = [await tasksOf(owner), await tasksOf(ownerIn(server, workspace_id))];
  const handlersOf = (tasks: ScheduledTask[]) => tasks.map(({ handler = "" }) => handler).sort();
  // Equal sorted lists mean that the copy has each handler as often as the original, with none
  // doubled by the import.
  assert.deepEqual(handlersOf(copied), handlersOf(original));
  const fires = (tasks: ScheduledTask[]) =>
    ["看库存", "一次", "盘点"].map((title) => {
      // A title that is missing ends the test through assert.fail, instead of passing for a task
      // that never fired.
      const { state, fire_count } = tasks.find((task) => task.title === title) ?? assert.fail();
      return `${state} ${fire_count}`;
    });
  assert.deepEqual(fires(original), ["active 1", "done 1", "active 1"]);
  // The original fires all three. In the copy the repeating reminder stays active without having
  // fired, the one-time task fails instead of running late, and only 盘点 has fired.
  assert.deepEqual(fires(copied), ["active 0", "failed 0", "active 1"]);
  const bell = JSON.stringify(await dataOf(ownerIn(server, workspace_id).get("/v1/notifications")));
  assert.match(bell, /定时「一次」导入之前就到点了/);
});

test("the keys of people arrive under another data key, and media about somebody erased since stay out", async (t) => {
  // The two servers differ only in their data key, so what can be read on the target shows that
  // the keys of people were carried over to the other one.
  const serverWith = (key: string) =>
    startTestServer(t, { features: [crm], env: { PLENVARO_DATA_KEY: key.repeat(32) } });
  const [source, target] = [await serverWith("11"), await serverWith("22")];
  const { owner } = source;
  await addContact(source, "anna");
  for (const name of ["ben", "cara"]) await blobsOf(source).put(name, Buffer.from(name), { subject_ref: name });
  // The order is the point: the media are exported while cara is still there, the info only after
  // she was erased. The packages therefore disagree about her, and the info decides.
  const media = await resultOf(owner, "export", { parts: ["media"] });
  await dataOf(owner.post("/v1/privacy/erase", { subject: "cara" }));
  const info = await resultOf(owner, "export", { parts: ["info"] });

  await resultOf(target.owner, "import", { files: [...info.files, ...media.files] });
  await target.restart();
  assert.equal((await contactsOf(target, owner))[0]?.email, "anna@example.com");
  // ben's file can be read on the target, which needs his key as well as his bytes. cara's is
  // absent although the media package was made before the erasure.
  assert.deepEqual(
    [await textOfBlob(target, "ben", owner), await textOfBlob(target, "cara", owner)],
    ["ben", undefined],
  );
});
