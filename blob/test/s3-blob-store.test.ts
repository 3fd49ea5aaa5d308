import assert from "node:assert/strict";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { after, before, test } from "node:test";
import { S3BlobStore, type S3BlobStoreOptions } from "../src/index.ts";
import { BUCKET, CREDENTIALS, REGION, startBucketServer, type BucketServer } from "./bucket-server.ts";

const clock = { now: () => "2026-01-31T09:30:00.000Z" };

let server: BucketServer;
before(async () => (server = await startBucketServer()));
after(() => server.close());

function openStore(options: Partial<S3BlobStoreOptions> = {}): S3BlobStore {
  return new S3BlobStore({
    endpoint: server.endpoint,
    bucket: BUCKET,
    region: REGION,
    credentials: CREDENTIALS,
    clock,
    ...options,
  });
}

test("a long listing is read page by page", async () => {
  const store = openStore({ prefix: "many" });
  const keys = Array.from({ length: 2_500 }, (_, n) => `w1/${String(n).padStart(4, "0")}`);
  for (const key of keys) server.objects.set(`many/${key}`, { headers: {}, bytes: Buffer.from("1") });
  server.objects.set("elsewhere", { headers: {}, bytes: Buffer.from("1") });
  server.listings = 0;
  assert.deepEqual(
    (await store.list("")).map(({ key }) => key),
    keys,
  );
  assert.equal(server.listings, 3);
});

test("a link works for whoever has it, and for a week at most", async () => {
  const store = openStore();
  await store.put("w1/a+b.txt", Buffer.from("hello"), { content_type: "text/plain" });
  const link = await store.presign("w1/a+b.txt");
  assert.equal(await (await fetch(String(link))).text(), "hello");
  assert.equal((await fetch(String(link), { method: "PUT", body: "bye" })).status, 403);
  const lifetimes = [undefined, 0, 30 * 24 * 3600].map(async (expiresIn) => {
    const presigned = await store.presign("w1/a+b.txt", expiresIn === undefined ? {} : { expiresIn });
    return new URL(String(presigned)).searchParams.get("X-Amz-Expires");
  });
  assert.deepEqual(await Promise.all(lifetimes), ["300", "1", "604800"]);
});

test("what another program stored can be read", async () => {
  const headers = { "last-modified": "Sat, 31 Jan 2026 08:00:00 GMT", "x-amz-meta-filename": "100%" };
  server.objects.set("foreign", { headers, bytes: Buffer.from("PLVBLOB1") });
  const stored = await openStore().get("foreign");
  assert.equal(Buffer.from(stored?.bytes ?? []).toString(), "PLVBLOB1");
  const stat = { key: "foreign", uri: "blob://foreign", size: 8, encrypted: false, extra: {} };
  assert.deepEqual(stored?.stat, { ...stat, stored_at: "2026-01-31T08:00:00.000Z" });
});

test("a storage that fails says how", async () => {
  const wrongLogin = openStore({ credentials: { ...CREDENTIALS, secretAccessKey: "another" } });
  const refused = { code: "forbidden", message: /^S3 PUT w1\/a failed: 403 <Error><Code>SignatureDoesNotMatch/ };
  await assert.rejects(wrongLogin.put("w1/a", Buffer.from("x")), refused);
  await assert.rejects(wrongLogin.head("w1/a"), { code: "forbidden", message: "S3 HEAD w1/a failed: 403 " });
  const missing = openStore({ bucket: "nowhere" });
  await assert.rejects(missing.list("w1/"), {
    code: "backend_error",
    message: /^S3 LIST w1\/ failed: 404 .*NoSuchBucket/,
  });
  const stopped = await startBucketServer();
  await stopped.close();
  const closed = openStore({ endpoint: stopped.endpoint });
  await assert.rejects(closed.get("w1/a"), { code: "backend_error", message: /^S3 GET w1\/a failed: .*ECONNREFUSED/ });
  const reachable = [openStore(), wrongLogin, missing, closed].map((store) => store.reachable());
  assert.deepEqual(await Promise.all(reachable), [true, false, false, false]);

  const endless = async (): Promise<Response> => new Response("<IsTruncated>true</IsTruncated>");
  await assert.rejects(openStore({ fetch: endless }).list(""), { code: "backend_error" });
});

test("a redirect isn't followed with what the login signed", async () => {
  const visited: (string | undefined)[] = [];
  const moved = createServer((request, response) => {
    visited.push(request.url);
    response.writeHead(307, { location: "/elsewhere" }).end();
  });
  await new Promise<void>((listening) => moved.listen(0, "127.0.0.1", listening));
  const { port } = moved.address() as AddressInfo;
  await assert.rejects(openStore({ endpoint: `http://127.0.0.1:${port}` }).get("a"), { message: /failed: 307/ });
  assert.deepEqual(visited, [`/${BUCKET}/a`]);
  moved.closeAllConnections();
  await new Promise((closed) => moved.close(closed));
});
