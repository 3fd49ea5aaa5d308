import assert from "node:assert/strict";
import { globSync, readFileSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import type { MigrationJob, StoragePort, StorageView } from "@plenvaro/api/routes/upkeep/storage";
import { BUCKET, CREDENTIALS, REGION, startBucketServer } from "@plenvaro/blob/test-bucket";
import { openSqliteDriver } from "@plenvaro/core";
import { freePort, startTestPostgres } from "@plenvaro/core/test-postgres";
import { humanBucketError, humanPgError } from "../../src/storage/connection-tests.ts";
import { storage } from "../../src/storage/feature.ts";
import { dataOf, startTestServer, until, type Client, type InProcessServer } from "../../src/testing/index.ts";
import { addContact, blobsOf, contactsOf, crm, textOfBlob } from "./storage-kit.ts";

const PASSWORD = "correct-horse";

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

async function migrate(owner: Client): Promise<MigrationJob> {
  const { id } = await dataOf(owner.post<MigrationJob>("/v1/storage/migrations"));
  return until(async () => {
    const job = await dataOf(owner.get<MigrationJob>(`/v1/storage/migrations/${id}`));
    return job.state !== "running" && job;
  });
}

async function kindsInUse({ owner }: InProcessServer): Promise<string[]> {
  const { database, blobs } = await dataOf(owner.get<StorageView>("/v1/storage"));
  return [database.kind, blobs.kind];
}

test("records and blobs move to PostgreSQL and a bucket, and are read there after a restart", async (t) => {
  const server = await startTestServer(t, { features: [crm] });
  const { owner, dataDir } = server;
  const { bucket, form } = await startTargets(t);
  const other = await server.addBrand();
  await addContact(server, "anna");
  await addContact(server, "ben", other);
  await blobsOf(server).put("mail/1", Buffer.from("Dear Anna"), { subject_ref: "anna@example.com" });
  await blobsOf(server, other).put("logo", Buffer.from("a logo"));

  // The records are copied, and then the bucket refuses: nothing is switched, and the next attempt replaces that copy.
  await dataOf(owner.put("/v1/storage/target", { ...form, blob_secret_access_key: "wrong" }));
  const failed = await migrate(owner);
  assert.deepEqual([failed.state, failed.step, failed.reason], ["failed", "blobs", "access key 没有这个桶的权限"]);
  await server.restart();
  assert.deepEqual(await kindsInUse(server), ["sqlite", "local"]);

  const secret = { database_url: "", blob_secret_access_key: CREDENTIALS.secretAccessKey };
  assert.deepEqual(await dataOf(owner.put("/v1/storage/target", secret)), { saved_fields: Object.keys(form).sort() });
  const written = ["anna"];
  let isMoving = true;
  const writing = (async () => {
    for (let n = 100; isMoving; n += 1) {
      await addContact(server, `c${n}`);
      await blobsOf(server).put(`note/${n}`, Buffer.from("meanwhile"));
      written.push(`c${n}`);
    }
  })();
  const job = await migrate(owner).finally(() => (isMoving = false));
  await writing;
  assert.equal(job.state, "done", job.reason);

  // A target that is only saved changes nothing.
  await dataOf(owner.put("/v1/storage/target", { database_url: "postgres://nobody@127.0.0.1:1/none" }));
  await server.stop();
  for (const left of globSync(["data.db*", "blobs"], { cwd: dataDir }))
    rmSync(join(dataDir, left), { recursive: true });
  await server.restart();
  assert.deepEqual(await kindsInUse(server), ["postgres", "s3"]);
  const emails = (await contactsOf(server)).map(({ email }) => email);
  assert.deepEqual(emails, written.map((id) => `${id}@example.com`).sort());
  assert.equal((await blobsOf(server).list("note/")).length, written.length - 1);
  assert.equal((await contactsOf(server, other))[0]?.email, "ben@example.com");
  assert.equal(await textOfBlob(server, "mail/1"), "Dear Anna");
  assert.equal(await textOfBlob(server, "logo", other), "a logo");
  assert.equal(bucket.objects.get(`${owner.workspace_id}/mail/1`)?.bytes.includes("Dear Anna"), false);
  const view = await dataOf(owner.get<StorageView>("/v1/storage"));
  assert.equal(view.previous_backend_readonly_until, "2026-03-09T02:00:00.000Z");
  assert.equal(JSON.stringify(view).includes(PASSWORD), false);

  const copy = join(dataDir, "..", "copy.db");
  await (await server.inside.shared(storage).open()).copyRecordsTo(copy);
  const driver = openSqliteDriver({ path: copy });
  assert.equal((await driver.prepare("SELECT id FROM contacts").all()).length, written.length + 1);
  await driver.close();

  await dataOf(owner.post("/v1/privacy/erase", { subject: "anna@example.com" }));
  assert.equal(bucket.objects.has(`${owner.workspace_id}/mail/1`), false);

  const second = await startTestServer(t, { features: [crm] });
  await dataOf(second.owner.put("/v1/storage/target", { database_url: form.database_url }));
  assert.match((await migrate(second.owner)).reason ?? "", /不会覆盖/);
  assert.equal((await contactsOf(server)).length, written.length);
  await second.restart({ PLENVARO_DATABASE_URL: form.database_url });
  assert.deepEqual(await kindsInUse(second), ["postgres", "local"]);
  assert.equal((await second.owner.post("/v1/storage/migrations")).status, 400);

  await Promise.all([server.stop(), second.stop()]);
  const files = globSync(join(dataDir, "**")).filter((path) => statSync(path).isFile());
  assert.deepEqual(
    files.filter((path) => readFileSync(path).includes(PASSWORD)),
    [],
  );
});

test("a connection test names the likely cause", async (t) => {
  const { owner } = await startTestServer(t);
  const { form } = await startTargets(t);
  const closed = await freePort();
  const url = form.database_url;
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
    const [only, ...others] = Object.values(answer);
    assert.match((only?.ok ? only.detail : only?.reason) ?? "", expected);
    assert.deepEqual(others, []);
  }
  assert.match(humanPgError(new Error("write CONNECT_TIMEOUT db:5432")), /^连接超时/);
  assert.equal(humanBucketError(new Error("connect ECONNREFUSED 127.0.0.1:40312")), "endpoint 连不上");
});

test("only the server's owner reaches the storage, and a move needs a target", async (t) => {
  const server = await startTestServer(t);
  const { workspace_id } = await server.addBrand();
  const neighbour = await server.addPerson({ workspace_id, role_id: "common.owner" });
  assert.equal((await neighbour.get("/v1/storage")).status, 403);
  assert.equal((await neighbour.post("/v1/secrets/rotate", { new_key: "ab".repeat(32) })).status, 403);
  assert.match((await server.owner.post("/v1/storage/migrations")).error?.message ?? "", /^还没保存新后端的配置/);
});
