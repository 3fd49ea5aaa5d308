/*
 * Tests the attachment store on real temporary directories, and the request image cache once
 * directly. Each test opens a store with a home of its own, so the files below that home can be
 * compared as a whole. Damage is done by writing to the stored files behind the store's back. The
 * homes are removed once all tests have run.
 */
import assert from "node:assert/strict";
import { chmod, mkdtemp, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import { Context } from "@quorvane-ai/trellon";
import { admitEncodedImages, AttachmentStore } from "../src/index.ts";
import { CompressionLimiter } from "../src/compression-limiter.ts";
import { RequestImageCache } from "../src/request-image-cache.ts";
import { picture } from "./pictures.ts";

const homes: string[] = [];
after(() => Promise.all(homes.map((home) => rm(home, { recursive: true, force: true }))));

interface Config {
  readonly imageLimits?: {
    readonly maxImagesPerMessage: number;
    readonly mediaTypes: ["image/png"];
    readonly maxMessageImageBytes: number;
  };
}

async function openStore(config: Config = {}): Promise<{ store: AttachmentStore; home: string }> {
  const home = await mkdtemp(join(tmpdir(), "kiv-attachment-"));
  homes.push(home);
  const root = new Context();
  await root.plugin(AttachmentStore, { home, ...config });
  return { store: root.attachments, home };
}

/**
 * Directories don't count: an empty list means that no file is left, even if the store has made
 * its directories.
 */
async function filesBelow(home: string): Promise<string[]> {
  const entries = await readdir(home, { recursive: true, withFileTypes: true });
  return entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
}

async function flipByte(path: string): Promise<void> {
  const bytes = await readFile(path);
  // Flips the lowest bit of the middle byte. The length stays the same, so the content has to give
  // the damage away: "some words" has 10 bytes, and index 5 turns its "w" into a "v".
  bytes[bytes.length >> 1] = (bytes[bytes.length >> 1] ?? 0) ^ 1;
  // Stored objects are read-only, so the write needs this first.
  await chmod(path, 0o600);
  await writeFile(path, bytes);
}

/**
 * Reads to the end, which matters for stored files: their digest is compared only after the last
 * chunk.
 */
async function collect(chunks: AsyncIterable<Uint8Array>): Promise<string> {
  const parts: Uint8Array[] = [];
  for await (const chunk of chunks) parts.push(chunk);
  return Buffer.concat(parts).toString();
}

test("twenty parallel saves of one image leave one read-only object and nothing else", async () => {
  const { store, home } = await openStore();
  const data = await picture(60, 40).png().toBuffer();
  // The saves overlap, so several can finish a staged file before the final name exists. One makes
  // the link, and the others find a file with their digest there.
  const refs = await Promise.all(Array.from({ length: 20 }, () => store.saveImage({ data, mediaType: "image/png" })));
  const ref = refs[0];
  assert.ok(ref);
  for (const other of refs) assert.deepEqual(other, ref);
  // The list covers the staging directory too, so this also shows that the temporary files are
  // gone.
  assert.deepEqual(await filesBelow(home), [store.imagePath(ref)]);
  // The mode also holds the file type. The mask leaves the permission bits.
  assert.equal((await stat(store.imagePath(ref))).mode & 0o777, 0o400);
  assert.deepEqual(Buffer.from((await store.readImage(ref)).data), data);
});

test("a damaged object is reported to readers and to later writers", async () => {
  const { store } = await openStore();
  const data = await picture(60, 40).png().toBuffer();
  const image = await store.saveImage({ data, mediaType: "image/png" });
  const file = await store.saveFileStream({ data: [Buffer.from("some words")], name: "words.txt" });
  // The bytes are still sound here, and the image is 60 wide, so the claimed width alone is at
  // fault. After the flip the digest would fail first, with the same code.
  await assert.rejects(store.readImage({ ...image, width: 61 }), { code: "ATTACHMENT_CORRUPT" });
  await flipByte(store.imagePath(image));
  await flipByte(store.filePath(file));
  await assert.rejects(store.readImage(image), { code: "ATTACHMENT_CORRUPT" });
  // The writer finds the name taken and compares digests. A damaged object must not count as a
  // finished save.
  await assert.rejects(store.saveImage({ data, mediaType: "image/png" }), { code: "ATTACHMENT_CORRUPT" });
  await assert.rejects(collect(store.readFileStream(file)), { code: "ATTACHMENT_CORRUPT" });
  await rm(store.imagePath(image));
  await rm(store.filePath(file));
  await assert.rejects(store.readImage(image), { code: "ATTACHMENT_NOT_FOUND" });
  await assert.rejects(collect(store.readFileStream(file)), { code: "ATTACHMENT_NOT_FOUND" });
});

test("the images of a message are stored in order, or none of them", async () => {
  const { store, home } = await openStore({
    imageLimits: { maxImagesPerMessage: 2, mediaTypes: ["image/png"], maxMessageImageBytes: 3000 },
  });
  const encoded = async (width: number, mediaType = "image/png"): Promise<{ mediaType: string; data: string }> => ({
    mediaType,
    data: (await picture(width, 10).png().toBuffer()).toString("base64"),
  });
  const [first, second] = [await encoded(11), await encoded(12)];
  // Each list begins with a sound image, so a store that wrote as it went would leave that one
  // behind. The first list also has a type that isn't allowed, which shows that the count is
  // checked earlier. In the second, 4000 base64 characters decode to 3000 bytes, which fills the
  // limit before the first image is added.
  const refused: [images: { mediaType: string; data: string }[], code: string][] = [
    [[first, second, { ...first, mediaType: "image/tiff" }], "TOO_MANY_IMAGES"],
    [[first, { ...second, data: "AAAA".repeat(1000) }], "IMAGES_TOO_LARGE"],
    [[first, { ...second, mediaType: "image/webp" }], "UNSUPPORTED_IMAGE_TYPE"],
    [[first, { ...second, data: `${second.data}\n` }], "INVALID_IMAGE_BASE64"],
    [[first, { ...second, data: Buffer.from("no image").toString("base64") }], "INVALID_IMAGE"],
  ];
  for (const [images, code] of refused) await assert.rejects(admitEncodedImages(store, images), { code });
  assert.deepEqual(await filesBelow(home), []);
  // The order is turned round, and the widths 12 and 11 show that the references follow it.
  const refs = await admitEncodedImages(store, [second, first]);
  assert.deepEqual(
    refs.map((ref) => ref.width),
    [12, 11],
  );
});

test("a file is kept byte for byte under its own name", async () => {
  const { store } = await openStore();
  const ref = await store.admitEncodedFile({ data: Buffer.from("für später").toString("base64"), name: "../a?.txt" });
  // The text has 10 characters, two of which take two bytes in UTF-8, hence 12. The name loses its
  // directory part, and the question mark becomes an underscore.
  assert.deepEqual({ name: ref.name, bytes: ref.bytes }, { name: "a_.txt", bytes: 12 });
  assert.equal(await readFile(store.filePath(ref), "utf8"), "für später");
  assert.equal(await collect(store.readFileStream(ref)), "für später");
  // "YQ" is the base64 of one byte without its padding, and is refused for that.
  await assert.rejects(store.admitEncodedFile({ data: "YQ" }), { code: "INVALID_FILE_BASE64" });
});

test("a store that can't be written says so, without the paths of the host", async () => {
  const { store, home } = await openStore();
  // A plain file now stands where the store needs a directory, so the directories below it can't
  // be made.
  await writeFile(join(home, "attachments"), "in the way");
  await assert.rejects(store.saveFileStream({ data: [Buffer.from("x")] }), {
    code: "ATTACHMENT_WRITE_FAILED",
    message: "Unable to persist attachment.",
  });
});

test("a reference from outside can't lead to other files", async () => {
  const { store } = await openStore();
  const ref = await store.saveFileStream({ data: [Buffer.from("x")] });
  // Two of these fail on the name, which differs from its own leaf name, and the last on a digest
  // that isn't 64 hex digits.
  for (const forged of [
    { ...ref, name: "../../../secret" },
    { ...ref, name: ".." },
    { ...ref, attachmentId: "sha256:../../secret" },
  ]) {
    assert.throws(() => store.filePath(forged), { code: "ATTACHMENT_CORRUPT" });
    // The error has to come while the stream is read. A throw from the call itself would end the
    // test before assert.rejects could see it.
    await assert.rejects(collect(store.readFileStream(forged)), { code: "ATTACHMENT_CORRUPT" });
  }
});

test("an upload that is given up leaves nothing behind, even if its source has fallen silent", async () => {
  const { store, home } = await openStore();
  const control = new AbortController();
  async function* stalled(): AsyncGenerator<Uint8Array> {
    yield Buffer.from("half");
    // Runs when the second chunk is asked for, so the first has already been taken. The promise
    // below never settles, which leaves the signal as the one thing that can end the upload.
    control.abort(new Error("the person left"));
    await new Promise(() => undefined);
  }
  await assert.rejects(store.saveFileStream({ data: stalled(), signal: control.signal }), /the person left/);
  assert.deepEqual(await filesBelow(home), []);
});

test("a model gets the stored image or a smaller copy, which is kept and made anew when it is damaged", async () => {
  const { store, home } = await openStore();
  const data = await picture(200, 100).png().toBuffer();
  const ref = await store.saveImage({ data, mediaType: "image/png" });
  // Larger than the image on both sides, with a byte limit that is met exactly: the stored bytes
  // come back, not enlarged.
  const whole = await store.readImageRequest(ref, { width: 400, height: 200, maxBytes: data.length });
  assert.deepEqual(Buffer.from(whole.data), data);

  const target = { width: 100, height: 50, maxBytes: 100_000 };
  const copies = await Promise.all([1, 2, 3].map(() => store.readImageRequest(ref, target)));
  const copy = copies[0];
  assert.ok(copy);
  // The source has no alpha, so its copy is a JPEG.
  assert.deepEqual([copy.mediaType, copy.width, copy.height, copy.hasAlpha], ["image/jpeg", 100, 50, false]);
  // Compares the arrays by identity. Separate encodings or reads from disk would give equal bytes
  // in different arrays.
  assert.ok(
    copies.every((other) => other.data === copy.data),
    "one encoding serves them all",
  );

  // The first 7 characters are "sha256:", and the digest after them is the file's name.
  const cached = (await filesBelow(home)).find((path) => path.endsWith(copy.variantId.slice(7)));
  assert.ok(cached);
  // A crash can leave a file whose header is whole. A later run of the harness finds it.
  await writeFile(cached, copy.data.subarray(0, copy.data.length >> 1));
  // The first store has already noted this variant as sound and would only probe the file. A new
  // one starts without such notes and decodes it in full.
  const restarted = new Context();
  await restarted.plugin(AttachmentStore, { home });
  const again = await restarted.attachments.readImageRequest(ref, target);
  assert.deepEqual(Buffer.from(again.data), Buffer.from(copy.data));
  assert.deepEqual(await readFile(cached), Buffer.from(copy.data));
  // A copy put in place as a new file would show another inode number, even with the same bytes.
  const { ino } = await stat(cached);
  await store.readImageRequest(ref, target);
  assert.equal((await stat(cached)).ino, ino, "a sound copy isn't made again");
});

test("a request isn't hurt by an equal one that was given up a moment before", async () => {
  const { store, home } = await openStore();
  const ref = await store.saveImage({ data: await picture(300, 300).png().toBuffer(), mediaType: "image/png" });
  const stored = await store.readImage(ref);
  const cache = new RequestImageCache(home, new CompressionLimiter(1));
  const target = { width: 100, height: 100, maxBytes: 100_000 };
  const control = new AbortController();
  // The read has to be waiting when the signal fires, so its promise is kept here and awaited only
  // after the abort.
  const givenUp = assert.rejects(cache.read(stored, target, control.signal), /not needed/);
  control.abort(new Error("not needed"));
  await givenUp;
  // The work given up may not have wound up yet when this asks for the same variant. Joining it
  // would pass on a failure that belongs to the other caller.
  assert.equal((await cache.read(stored, target)).width, 100);
});
