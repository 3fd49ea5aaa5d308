/*
 * Moves a server's records and blobs from SQLite and local files to PostgreSQL and a bucket, over
 * HTTP and against backends started for each test. The usual path is to save a target, start the
 * migration, poll its job until it leaves "running", and then compare the kinds of backend in use,
 * mostly after a restart. One test spans backups, restores and a brand's arrival, and another
 * kills the server in the middle of a move. The last two cover the connection test and who may
 * reach the storage at all.
 */
import assert from "node:assert/strict";
import { globSync, readFileSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import type { MigrationJob, StoragePort, StorageView } from "@plenvaro/api/routes/upkeep/storage";
import { BUCKET, CREDENTIALS, REGION, startBucketServer } from "@plenvaro/blob/test-bucket";
import { systemClock, type Migration } from "@plenvaro/core";
import { freePort, startTestPostgres } from "@plenvaro/core/test-postgres";
import { requestRestore, type Feature } from "@plenvaro/server";
import { backupDirOf } from "../../src/backup/index.ts";
import { humanBucketError, humanPgError } from "../../src/storage/connection-tests.ts";
import {
  dataOf,
  startChildServer,
  startTestServer,
  until,
  type Client,
  type TestServer,
} from "../../src/testing/index.ts";
import { backUp } from "../backup/backup-kit.ts";
import { resultOf } from "../brand-move/move-kit.ts";
import { addContact, blobsOf, contactsOf, crm, textOfBlob } from "./storage-kit.ts";

/**
 * Also serves as a search term: the tests look for it in the storage view and in the files on
 * disk, and replace it inside the URL to get a wrong password.
 */
const PASSWORD = "correct-horse";

/**
 * Starts both targets at once and stops them when the test ends. The form's keys matter as well as
 * its values, since the first test compares them, sorted, with the saved_fields that the server
 * reports.
 */
async function startTargets(t: TestContext) {
  const [postgres, bucket] = await Promise.all([startTestPostgres({ password: PASSWORD }), startBucketServer()]);
  t.after(() => Promise.all([postgres.stop(), bucket.close()]));
  const form = {
    database_url: postgres.url,
    blob_endpoint: bucket.endpoint,
    blob_bucket: BUCKET,
    blob_region: REGION,
    blob_access_key_id: CREDENTIALS.accessKeyId,
    blob_secret_access_key: CREDENTIALS.secretAccessKey,
  };
  return { bucket, form };
}

/**
 * Resolves for a failed job as well as for a finished one, so callers must check the state. It
 * rejects when the server goes away during the polling, which the kill test relies on.
 */
async function migrate(owner: Client): Promise<MigrationJob> {
  const { id } = await dataOf(owner.post<MigrationJob>("/v1/storage/migrations"));
  return until(async () => {
    const job = await dataOf(owner.get<MigrationJob>(`/v1/storage/migrations/${id}`));
    return job.state !== "running" && job;
  });
}

/**
 * The order is records first, then blobs: ["sqlite", "local"] before a full move and ["postgres",
 * "s3"] after it.
 */
async function kindsInUse({ owner }: TestServer): Promise<string[]> {
  const { database, blobs } = await dataOf(owner.get<StorageView>("/v1/storage"));
  return [database.kind, blobs.kind];
}

test("records and blobs move to PostgreSQL and a bucket, and are read there after a restart", async (t) => {
  const server = await startTestServer(t, { features: [crm] });
  const { owner, dataDir } = server;
  const { bucket, form } = await startTargets(t);
  // A second brand on the same server shows that the move takes more than the owner's workspace
  // along, and keeps the two apart.
  const other = await server.addBrand();
  await addContact(server, "anna");
  await addContact(server, "ben", other);
  await blobsOf(server).put("mail/1", Buffer.from("Dear Anna"), { subject_ref: "anna@example.com" });
  await blobsOf(server, other).put("logo", Buffer.from("a logo"));

  // The records are copied, and then the bucket refuses: nothing is switched, and the next attempt replaces that copy.
  await dataOf(owner.put("/v1/storage/target", { ...form, blob_secret_access_key: "wrong" }));
  const failed = await migrate(owner);
  // The database part of the form is right, so the job gets as far as the blobs. The reason says
  // that the access key has no permission for this bucket.
  assert.deepEqual([failed.state, failed.step, failed.reason], ["failed", "blobs", "access key 没有这个桶的权限"]);
  // The restart shows that the failed attempt isn't taken up at the next start either.
  await server.restart();
  assert.deepEqual(await kindsInUse(server), ["sqlite", "local"]);

  // Fields that this request leaves out, such as the endpoint and the bucket, keep what the first
  // PUT saved: the answer still lists all keys of the form.
  const secret = { database_url: "", blob_secret_access_key: CREDENTIALS.secretAccessKey };
  assert.deepEqual(await dataOf(owner.put("/v1/storage/target", secret)), { saved_fields: Object.keys(form).sort() });
  // An id joins this list only after its record and its blob were both written, so it can be
  // compared with what is found after the move.
  const written = ["anna"];
  let isMoving = true;
  const writing = (async () => {
    // Counting from 100 keeps the ids equally long up to c999, so they sort as their addresses do.
    // With c10 and c100 that would differ, because "@" sorts after "0".
    for (let n = 100; isMoving; n += 1) {
      await addContact(server, `c${n}`);
      await blobsOf(server).put(`note/${n}`, Buffer.from("meanwhile"));
      written.push(`c${n}`);
    }
  })();
  // The flag is cleared even if the move rejects, or the loop would write forever. The loop may
  // still be inside a round then, so it is awaited before its list is used.
  const job = await migrate(owner).finally(() => (isMoving = false));
  await writing;
  assert.equal(job.state, "done", job.reason);

  // A target that is only saved changes nothing.
  await dataOf(owner.put("/v1/storage/target", { database_url: "postgres://nobody@127.0.0.1:1/none" }));
  await server.stop();
  // With the old files gone, whatever can be read from here on comes from the new backends. The
  // pattern also takes the files that SQLite keeps beside a database.
  for (const left of globSync(["data.db*", "blobs"], { cwd: dataDir }))
    rmSync(join(dataDir, left), { recursive: true });
  await server.restart();
  assert.deepEqual(await kindsInUse(server), ["postgres", "s3"]);
  const emails = (await contactsOf(server)).map(({ email }) => email);
  assert.deepEqual(emails, written.map((id) => `${id}@example.com`).sort());
  // Anna has no note, and each id from the loop has one: three rounds would make four ids and
  // three notes.
  assert.equal((await blobsOf(server).list("note/")).length, written.length - 1);
  assert.equal((await contactsOf(server, other))[0]?.email, "ben@example.com");
  assert.equal(await textOfBlob(server, "mail/1"), "Dear Anna");
  assert.equal(await textOfBlob(server, "logo", other), "a logo");
  // The text must not lie readable in the bucket. A missing object would give undefined instead of
  // false, so this also proves that the blob arrived under the workspace's prefix.
  assert.equal(bucket.objects.get(`${owner.workspace_id}/mail/1`)?.bytes.includes("Dear Anna"), false);
  const view = await dataOf(owner.get<StorageView>("/v1/storage"));
  assert.equal(view.previous_backend_readonly_until, "2026-03-09T02:00:00.000Z");
  assert.equal(JSON.stringify(view).includes(PASSWORD), false);

  await dataOf(owner.post("/v1/privacy/erase", { subject: "anna@example.com" }));
  // The blob was stored with Anna's address as its subject_ref, and by that the erasure finds it
  // in the bucket.
  assert.equal(bucket.objects.has(`${owner.workspace_id}/mail/1`), false);

  const second = await startTestServer(t, { features: [crm] });
  await dataOf(second.owner.put("/v1/storage/target", { database_url: form.database_url }));
  // This server aims at the database that the first one already fills. The reason says that
  // nothing will be overwritten, and the first server's contacts are counted again to prove it.
  assert.match((await migrate(second.owner)).reason ?? "", /不会覆盖/);
  assert.equal((await contactsOf(server)).length, written.length);
  // The environment variable puts the server on that database without any move, and its blobs stay
  // local.
  await second.restart({ PLENVARO_DATABASE_URL: form.database_url });
  assert.deepEqual(await kindsInUse(second), ["postgres", "local"]);
  assert.equal((await second.owner.post("/v1/storage/migrations")).status, 400);

  await Promise.all([server.stop(), second.stop()]);
  const files = globSync(join(dataDir, "**")).filter((path) => statSync(path).isFile());
  // Comparing the list of matching files with an empty one makes a failure name the files that
  // hold the password.
  assert.deepEqual(
    files.filter((path) => readFileSync(path).includes(PASSWORD)),
    [],
  );
});

test("a data store in PostgreSQL is in backups and upgrade backups, and restores and arriving brands reach it", async (t) => {
  // The feature holds this very array, so the entry pushed further down is seen at the next start.
  const migrations: Migration[] = [{ version: 1, sql: "CREATE TABLE notes (text TEXT)" }];
  const notes: Feature = { name: "notes", files: { "notes.sqlite": { of: "shared", migrations } } };
  const server = await startTestServer(t, { features: [crm, notes] });
  const { owner, dataDir } = server;
  const emails = async (who = owner) => (await contactsOf(server, who)).map(({ email }) => String(email).split("@")[0]);
  // The request is left in the data directory first, and the server then goes down and comes back.
  // The callers read the restored data as soon as this resolves.
  const restore = (backup: string) => {
    requestRestore({ dataDir, backup, clock: systemClock });
    return server.stayDownFor(1000);
  };
  // Creates the store at version 1, so that the second migration has something to upgrade.
  server.inside.openStore("notes.sqlite");
  await addContact(server, "anna");
  const beforeMove = await backUp(owner);
  // Only the database is given, so the blobs stay local and the kinds become "postgres" and
  // "local".
  await dataOf(owner.put("/v1/storage/target", { database_url: (await startTargets(t)).form.database_url }));
  assert.equal((await migrate(owner)).state, "done");
  await addContact(server, "ben");
  await server.advance(1000);
  const afterMove = await backUp(owner);

  await addContact(server, "cara");
  migrations.push({ version: 2, sql: "ALTER TABLE notes ADD at TEXT" });
  await server.restart();
  // This backup was taken at the restart that brought migration 2: after Cara was added and before
  // Dora. Restoring it therefore gives Anna, Ben and Cara.
  const [beforeUpgrade = ""] = globSync(join(backupDirOf({}, dataDir), "upgrade-*"));
  await addContact(server, "dora");
  await restore(beforeUpgrade);
  assert.deepEqual(
    [await emails(), await kindsInUse(server)],
    [
      ["anna", "ben", "cara"],
      ["postgres", "local"],
    ],
  );
  // A restore keeps what it replaces. Dora's record turns up in a data.db under "replaced",
  // although it lived in PostgreSQL.
  assert.ok(globSync(join(dataDir, "replaced/*/data.db")).some((kept) => readFileSync(kept).includes("contacts:dora")));
  // No SQLite database may reappear in the data directory itself while the records belong to
  // PostgreSQL.
  assert.deepEqual(globSync("data.db*", { cwd: dataDir }), []);
  await restore(afterMove.out);

  const source = await startTestServer(t, { features: [crm] });
  await addContact(source, "emil");
  await resultOf(owner, "import", { files: (await resultOf(source.owner, "export", {})).files });
  await addContact(server, "fay");
  await server.restart();
  // Both reads go to the same server. The second asks for the workspace that came with the import,
  // so Emil must be found there and not among the owner's contacts.
  assert.deepEqual([await emails(), await emails(source.owner)], [["anna", "ben", "fay"], ["emil"]]);

  // A backup from before the move brings back the old backends along with the old records.
  await restore(beforeMove.out);
  assert.deepEqual([await emails(), await kindsInUse(server)], [["anna"], ["sqlite", "local"]]);
});

test("a kill in the middle of a move leaves the old backends in use, and the next move finishes", async (t) => {
  // The server runs in a process of its own because it really dies here. The feature is therefore
  // named by its module's path instead of being passed as an object.
  const server = await startChildServer(t, { features: [import.meta.resolve("./fixtures/dying-move.ts")] });
  const { form, bucket } = await startTargets(t);
  const assertReadable = async () => assert.deepEqual(await dataOf(server.stranger.get("/probe/blob")), "Dear Anna");
  await dataOf(server.stranger.post("/probe/blob"));
  await dataOf(server.owner.put("/v1/storage/target", form));
  for (const DIE_AT of ["blobs", "switch"]) {
    await server.restart({ DIE_AT });
    // The server dies during the polling, so migrate rejects instead of giving a failed job.
    await assert.rejects(migrate(server.owner));
    await server.restart({ DIE_AT: "" });
    assert.deepEqual(await kindsInUse(server), ["sqlite", "local"]);
    await assertReadable();
  }
  assert.equal((await migrate(server.owner)).state, "done");
  // A kill instead of a stop: the switch must already be on disk when the job reports "done".
  await server.kill();
  await server.restart();
  // One blob was written, and after two broken attempts and a full one the bucket holds just one
  // object.
  assert.deepEqual([await kindsInUse(server), bucket.objects.size], [["postgres", "s3"], 1]);
  await assertReadable();
});

test("a connection test names the likely cause", async (t) => {
  const { owner } = await startTestServer(t);
  const { form } = await startTargets(t);
  const closed = await freePort();
  const url = form.database_url;
  // Each pair is an input and the one message it must give: wrong user or password, no such
  // database, closed port, not a Postgres URL, number of objects, no such bucket, endpoint not
  // reachable.
  const cases = [
    [{ database_url: url }, /^PostgreSQL \d[^,]*$/],
    [{ database_url: url.replace(PASSWORD, "wrong") }, /^用户名或密码不对$/],
    [{ database_url: `${url}_missing` }, /^这个库名在服务器上不存在$/],
    [{ database_url: `postgres://a@127.0.0.1:${closed}/b` }, /^连不上：端口不通/],
    [{ database_url: "mysql://a@127.0.0.1/b" }, /^这不是一个 Postgres 连接串/],
    [{ ...form, database_url: "" }, /^桶里现在有 0 个对象$/],
    [{ ...form, database_url: "", blob_bucket: "other" }, /^这个桶不存在$/],
    [{ ...form, database_url: "", blob_endpoint: `http://127.0.0.1:${closed}` }, /^endpoint 连不上$/],
  ] as const;
  for (const [input, expected] of cases) {
    const answer = await dataOf(owner.post<Awaited<ReturnType<StoragePort["test"]>>>("/v1/storage/test", input));
    // Each input must give exactly one result, for the database or for the bucket. A success
    // carries its text in detail, a failure in reason.
    const [only, ...others] = Object.values(answer);
    assert.match((only?.ok ? only.detail : only?.reason) ?? "", expected);
    assert.deepEqual(others, []);
  }
  // Raw error messages go straight into the two functions here, so no real timeout has to be
  // waited for.
  assert.match(humanPgError(new Error("write CONNECT_TIMEOUT db:5432")), /^连接超时/);
  assert.equal(humanBucketError(new Error("connect ECONNREFUSED 127.0.0.1:40312")), "endpoint 连不上");
});

test("only the server's owner reaches the storage, and a move needs a target", async (t) => {
  const server = await startTestServer(t);
  const { workspace_id } = await server.addBrand();
  // This person owns a brand on the server, but not the server, and that isn't enough for either
  // request.
  const neighbour = await server.addPerson({ workspace_id, role_id: "common.owner" });
  assert.equal((await neighbour.get("/v1/storage")).status, 403);
  // The key has 64 hex characters, as the keys in the rotation tests do, so the refusal is about
  // the person and not about the key.
  assert.equal((await neighbour.post("/v1/secrets/rotate", { new_key: "ab".repeat(32) })).status, 403);
  assert.match((await server.owner.post("/v1/storage/migrations")).error?.message ?? "", /^还没保存新后端的配置/);
});
