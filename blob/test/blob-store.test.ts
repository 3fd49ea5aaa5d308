import assert from "node:assert/strict";
import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, describe, test } from "node:test";
import { SqliteDataStore } from "@plenvaro/data";
import { LocalBlobStore, S3BlobStore, type BlobStore, type BlobStoreOptions } from "../src/index.ts";
import { BUCKET, CREDENTIALS, REGION, startBucketServer, type BucketServer } from "./bucket-server.ts";

const clock = { now: () => "2026-01-31T09:30:00.000Z" };
const { keyring: cipher } = new SqliteDataStore({ dbPath: ":memory:", clock, env: {} });

let directory: string;
let server: BucketServer;
before(async () => {
  directory = await mkdtemp(join(tmpdir(), "plenvaro-blobs-"));
  server = await startBucketServer();
});
after(async () => {
  await server.close();
  await rm(directory, { recursive: true, force: true });
});

async function storedBytes(): Promise<Buffer> {
  const files = await readdir(directory, { recursive: true, withFileTypes: true });
  const paths = files.filter((file) => file.isFile()).map(({ parentPath, name }) => join(parentPath, name));
  return Buffer.concat(await Promise.all(paths.map((path) => readFile(path))));
}

const stores: { name: string; open: (options: BlobStoreOptions) => BlobStore; bytes: () => Promise<Buffer> }[] = [
  { name: "a directory", open: (options) => new LocalBlobStore({ ...options, directory }), bytes: storedBytes },
  {
    name: "a bucket",
    open: (options) =>
      new S3BlobStore({
        ...options,
        endpoint: server.endpoint,
        bucket: BUCKET,
        region: REGION,
        credentials: CREDENTIALS,
        prefix: "/house/",
      }),
    bytes: async () => Buffer.concat([...server.objects.values()].map(({ bytes }) => bytes)),
  },
];

for (const { name, open, bytes } of stores) {
  describe(`in ${name}`, () => {
    let store: BlobStore;
    before(() => (store = open({ clock, cipher })));

    test("a body comes back with what was told about it", async () => {
      const meta = {
        content_type: "image/png",
        filename: "Käse (1)*.png",
        workspace_id: "w1",
        extra: { "alt-text": "100 %\n" },
      };
      const key = "design/w1/logo@2x+a.png";
      const uri = `blob://${key}`;
      assert.deepEqual(await store.put(key, Buffer.from("body"), meta), {
        uri,
        key,
        size: 4,
        content_type: "image/png",
      });
      const stat = { key, uri, size: 4, stored_at: clock.now(), encrypted: false, ...meta };
      const stored = await store.get(key);
      assert.deepEqual(stored?.stat, stat);
      assert.equal(Buffer.from(stored?.bytes ?? []).toString(), "body");
      assert.deepEqual(await store.head(key), stat);
      assert.equal(await store.get("design/w1"), undefined);
      assert.equal(await store.head("design/w1"), undefined);
    });

    test("a subject's body is sealed, and gone with the subject's key", async () => {
      const subject_ref = `upload:${name}`;
      await store.put("w1/minutes.txt", Buffer.from("Zwetschgendatschi"), { subject_ref, filename: "minutes.txt" });
      assert.ok(!(await bytes()).includes("Zwetschgendatschi"));
      const stored = await store.get("w1/minutes.txt");
      assert.equal(Buffer.from(stored?.bytes ?? []).toString(), "Zwetschgendatschi");
      assert.deepEqual([stored?.stat.encrypted, stored?.stat.size], [true, 17]);
      assert.equal(await store.presign("w1/minutes.txt"), undefined);
      assert.deepEqual(await open({ clock }).get("w1/minutes.txt"), { stat: stored?.stat });
      cipher.destroy(subject_ref);
      assert.deepEqual(await store.get("w1/minutes.txt"), { stat: stored?.stat });
    });

    test("a plain body that begins like a sealed one stays as it is", async () => {
      const body = Buffer.from("PLVBLOB1 and more");
      await store.put("w1/plain", body, { subject_ref: "" });
      const stored = await store.get("w1/plain");
      assert.deepEqual(Buffer.from(stored?.bytes ?? []), body);
      assert.equal(stored?.stat.encrypted, false);
    });

    test("of several writes at once, one is kept whole", async () => {
      const bodies = ["a", "b", "c", "d"].map((letter) => letter.repeat(100_000));
      await Promise.all(bodies.map((body) => store.put("w1/race", Buffer.from(body), { filename: body[0] })));
      const { bytes: kept, stat } = (await store.get("w1/race")) ?? {};
      assert.equal(Buffer.from(kept ?? []).toString(), stat?.filename?.repeat(100_000));
    });

    test("keys are listed by how they begin", async () => {
      const keys = ["list/A", "list/a", "list/a/b", "list/a1"];
      for (const key of keys.toReversed()) await store.put(key, Buffer.from("12345"));
      assert.deepEqual(
        await store.list("list/"),
        keys.map((key) => ({ key, size: 5 })),
      );
      assert.deepEqual(
        (await store.list("list/a/")).map(({ key }) => key),
        ["list/a/b"],
      );
      const all = await store.list("");
      assert.deepEqual(await store.usage(), {
        objects: all.length,
        bytes: all.reduce((sum, { size }) => sum + size, 0),
      });
    });

    test("a key or a name that can't be stored is refused", async () => {
      assert.equal((await store.put("k".repeat(1024), Buffer.alloc(0))).size, 0);
      const long = { code: "invalid_input", message: "blob key must be 1..1024 chars" };
      for (const key of ["", "k".repeat(1025), undefined as never]) await assert.rejects(store.get(key), long);
      for (const key of ["../data.db", "w1/./a", "/etc/passwd", "w1//a", "w1\\a", "a?b", "a\n"]) {
        await assert.rejects(store.put(key, Buffer.alloc(0)), {
          code: "invalid_input",
          message: `illegal blob key: ${key}`,
        });
        await assert.rejects(store.presign(key), { code: "invalid_input" });
      }
      for (const extra of ["Alt", "k".repeat(41)]) {
        const message = `illegal meta key: ${extra}`;
        await assert.rejects(store.put("w1/a", Buffer.alloc(0), { extra: { [extra]: "" } }), { message });
      }
    });
  });
}
