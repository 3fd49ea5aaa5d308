/*
 * Tests how uploaded images are remembered, shared, released and replaced, with a real file store
 * against a model server on this machine. Each test that needs them gets its own server and index
 * path from fixture. File ids show what happened: the server numbers its uploads, so file_1 again
 * means reuse, and file_2 means that a second upload took place. The last two tests need no server
 * and check the parsing of the index and the reading of provider messages.
 */
import assert from "node:assert/strict";
import { mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import type { RequestImageVersion } from "@quorvane-ai/kiv-attachment";
import { createLaunchEnvironmentSnapshot } from "@quorvane-ai/kiv-launch-environment";
import { resolveConnectionOptions } from "../src/connection.ts";
import { detailNamesFileId, isStorageFull, providerRejectedFileId } from "../src/file-rejection.ts";
import { QuorvaneFileStore } from "../src/file-store.ts";
import type { QuorvaneConnection } from "../src/index.ts";
import { type ModelServer, startModelServer } from "../src/test-server/index.ts";
import { parseIndex } from "../src/upload-index.ts";

/**
 * An upload serves again while more than the margin is left of its life, here for about the first
 * 900 of 1000 seconds.
 */
const expiry = { lifetimeSeconds: 1000, refreshMarginSeconds: 100 };

interface Fixture {
  readonly server: ModelServer;
  readonly connection: QuorvaneConnection;
  readonly path: string;
  /** A store that knows what earlier ones have written. */
  readonly newStore: () => QuorvaneFileStore;
}

async function fixture(t: TestContext): Promise<Fixture> {
  const server = await startModelServer();
  t.after(() => server.close());
  const home = await mkdtemp(join(tmpdir(), "llm-quorvane-files-"));
  t.after(() => rm(home, { recursive: true, force: true }));
  const path = join(home, "uploads.json");
  const environment = createLaunchEnvironmentSnapshot([]);
  return {
    server,
    path,
    // All stores share the path but no memory, so what a new one knows comes from the disk.
    // Warnings are dropped.
    newStore: () => new QuorvaneFileStore(path, () => undefined),
    connection: {
      ...resolveConnectionOptions({ baseURL: server.baseURL }, environment),
      credential: { kind: "api-key", key: server.apiKey },
    },
  };
}

/**
 * The digit must be one of 0-9 and a-f: repeated 64 times it forms an id that the index accepts
 * when it is read back. The id is not the digest of the data.
 */
function image(digit: string): RequestImageVersion {
  const id = `sha256:${digit.repeat(64)}`;
  const size = { width: 1, height: 1, mediaType: "image/png", bytes: 1 };
  const attachment = { attachmentId: id, ...size };
  return {
    variantId: id,
    attachment,
    data: Buffer.from(digit),
    ...size,
    depth: "uchar",
    space: "srgb",
    hasAlpha: false,
  };
}

test("uploads are remembered across runs, per credential, until they near their end", async (t) => {
  const { connection, newStore } = await fixture(t);
  assert.equal(await newStore().resolve(image("a"), connection, expiry), "file_1");
  assert.equal(await newStore().resolve(image("a"), connection, expiry), "file_1");
  // The margin now equals the lifetime, so even a fresh upload is too near its end, and a new one
  // takes its place.
  assert.equal(await newStore().resolve(image("a"), connection, { ...expiry, refreshMarginSeconds: 1000 }), "file_2");
  const viaAccount: QuorvaneConnection = {
    ...connection,
    credential: { kind: "account", token: "model-server-token" },
  };
  // Another credential means another scope, which doesn't see the files of the first. The first
  // scope still has file_2 afterwards.
  assert.equal(await newStore().resolve(image("a"), viaAccount, expiry), "file_3");
  assert.equal(await newStore().resolve(image("a"), connection, expiry), "file_2");
});

test("a released file is forgotten, also when the provider doesn't have it any more", async (t) => {
  const { server, connection, newStore } = await fixture(t);
  const store = newStore();
  assert.equal(await store.release(image("a"), connection, expiry), false);
  await store.resolve(image("a"), connection, expiry);
  // The server loses the file while the index still has its record. The release succeeds all the
  // same, and the new store below shows that the record has left the disk too.
  server.files.clear();
  assert.equal(await store.release(image("a"), connection, expiry), true);
  assert.equal(await newStore().release(image("a"), connection, expiry), false);

  assert.equal(await store.resolve(image("a"), connection, expiry), "file_2");
  // A slower request hears only now that the first file is lost.
  assert.equal(await store.release(image("a"), connection, expiry, undefined, "file_1"), false);
  // The release named file_1, but the record had moved on to file_2, so the newer upload stays.
  assert.ok(server.files.has("file_2"));
});

test("a file counts as deleted however the provider says that it is gone, and stays known otherwise", async (t) => {
  const { connection, newStore } = await fixture(t);
  const store = newStore();
  const refusal = (status: number, message: string): Response => Response.json({ error: { message } }, { status });
  const cases: [answer: Response, isGone: boolean][] = [
    [new Response(null, { status: 204 }), true],
    [refusal(400, "File not found"), true],
    [refusal(403, "This file was not created under your account"), true],
    [refusal(500, "try later"), false],
  ];
  // Each round releases a file against a canned answer and then resolves the same image again. A
  // new id shows that the record was dropped, the old id that it was kept.
  for (const [answer, isGone] of cases) {
    const id = await store.resolve(image("a"), connection, expiry);
    const fetch = t.mock.method(globalThis, "fetch", async () => answer);
    // A release that throws counts as not released, which is what the 500 case expects.
    const isReleased = await store.release(image("a"), connection, expiry).catch(() => false);
    // The real fetch has to be back before the next resolve, which may have to upload to the
    // server.
    fetch.mock.restore();
    const isReplaced = (await store.resolve(image("a"), connection, expiry)) !== id;
    assert.deepEqual([isReleased, isReplaced], [isGone, isGone], `HTTP ${answer.status}`);
  }
});

test("a full storage gives up the oldest files of the harness, and no others", async (t) => {
  const { server, connection, newStore } = await fixture(t);
  const store = newStore();
  await store.resolve(image("a"), connection, expiry);
  const put = (id: string, filename: string, createdAt: string): unknown =>
    server.files.set(id, { filename, mediaType: "image/png", bytes: Buffer.from("x"), createdAt });
  // These files are older than all others here but have a foreign name, so a choice by age alone
  // would take them first.
  for (let count = 0; count < 1100; count += 1) put(`other_${count}`, "holiday.png", "2001-01-01T00:00:00Z");
  put("old_2", "kiv-image-2.png", "2002-01-02T00:00:00Z");
  put("old_1", "kiv-image-1.png", "2002-01-01T00:00:00Z");
  assert.equal(await store.reclaimOldestOwned(connection, 2), 2);
  // Of 1 + 1100 + 2 = 1103 files the two from 2002 are gone. The upload file_1 is newer than they
  // are and stays.
  assert.equal(server.files.size, 1101);
  assert.ok(server.files.has("file_1"));

  // The storage is now exactly full. The next upload needs room, and file_1 is the only file left
  // that the harness may give up. Its record goes with it, as the release at the end shows.
  server.files.capacity = 1101;
  assert.equal(await store.resolve(image("b"), connection, expiry), "file_2");
  assert.equal(server.files.has("file_1"), false);
  assert.equal(await store.release(image("a"), connection, expiry), false);
});

test("whoever gives up an upload doesn't take it from the others", async (t) => {
  const { server, connection, newStore } = await fixture(t);
  const store = newStore();
  const [first, second] = [new AbortController(), new AbortController()];
  const receive = server.files.handle.bind(server.files);
  // The first caller leaves at the moment when the upload reaches the server, while both still
  // wait for it. The bound original then answers as usual.
  server.files.handle = (request) => {
    first.abort(new Error("first left"));
    return receive(request);
  };
  const waits = [first, second].map((control) => store.resolve(image("a"), connection, expiry, control.signal));
  await assert.rejects(waits[0] ?? assert.fail(), /first left/);
  assert.equal(await waits[1], "file_1");
  // One request for two callers: they shared the upload, and the first one's leaving didn't start
  // another.
  assert.equal(server.otherRequests.length, 1);
});

test("an upload that nobody waits for any more doesn't begin", async (t) => {
  const { connection, newStore } = await fixture(t);
  const store = newStore();
  const control = new AbortController();
  const wait = store.resolve(image("a"), connection, expiry, control.signal);
  // The abort comes in the same turn as the call, before any request went out. Image b then gets
  // file_1, so image a never took a number.
  control.abort(new Error("not needed"));
  await assert.rejects(wait, /not needed/);
  assert.equal(await store.resolve(image("b"), connection, expiry), "file_1");
});

test("an index that can't be read is put aside", async (t) => {
  const { connection, path, newStore } = await fixture(t);
  // Valid JSON, but of format 4 where 3 is expected. The store moves it aside and begins an empty
  // index, so both files lie in the directory afterwards, next to the lock.
  await writeFile(path, '{"formatVersion": 4, "records": {}}');
  assert.equal(await newStore().resolve(image("a"), connection, expiry), "file_1");
  assert.deepEqual((await readdir(join(path, ".."))).sort(), [
    "uploads.json",
    "uploads.json.lock",
    "uploads.json.unreadable",
  ]);
});

test("faults of an upload index are told apart", () => {
  const record = {
    scope: "a".repeat(64),
    attachmentId: `sha256:${"b".repeat(64)}`,
    variantId: `sha256:${"c".repeat(64)}`,
    fileId: "f",
    bytes: 1,
    createdAt: 0,
    expiresAt: 0,
  };
  const index = (...records: unknown[]): string => JSON.stringify({ formatVersion: 3, records });
  const otherScope = { ...record, scope: "d".repeat(64) };
  // The same image version may stand in two scopes. The last case below repeats both scope and
  // version, and a different file id doesn't excuse that.
  assert.deepEqual(parseIndex(index(record, otherScope)).records, [record, otherScope]);
  const cases: [text: string, fault: RegExp][] = [
    ["{", /upload index is not valid JSON/],
    ["[]", /upload index is not an object/],
    ['{"formatVersion":2,"records":[]}', /unsupported upload index format/],
    [index(7), /contains a non-object record/],
    [index({ ...record, bytes: 1.5 }), /contains an invalid record/],
    [index({ ...record, scope: "A".repeat(64) }), /contains an invalid record/],
    [index(record, { ...record, fileId: "g" }), /contains duplicate mappings/],
  ];
  for (const [text, fault] of cases) assert.throws(() => parseIndex(text), fault);
});

test("what providers say about files is understood", () => {
  for (const detail of [
    "File not found",
    "file_id is invalid",
    "Invalid: no such File-API object",
    "The files do not exist",
  ]) {
    assert.equal(providerRejectedFileId(detail), true, detail);
  }
  // The first of these contains the letters "file not found" inside a longer word, which must not
  // count.
  for (const detail of ["profile not found", "file is too large", "invalid request"]) {
    assert.equal(providerRejectedFileId(detail), false, detail);
  }
  // A hyphen belongs to an id, so file-abc doesn't name abc, whereas a space or a full stop ends
  // one.
  assert.equal(detailNamesFileId("file-abc expired", "abc"), false);
  assert.equal(detailNamesFileId("file abc.", "abc"), true);
  // A limit on the size of one file is not a full storage.
  assert.equal(isStorageFull("File too large: the limit is 10 MB"), false);
});
