/*
 * Streams the entries into a zip, with the manifest as its last entry. Chains, brands and counts
 * are read from the staged stores before packing starts, while the list of files grows as each
 * entry's bytes pass through its hash. The manifest is returned once the output file is finished.
 */
import { createHash, type Hash } from "node:crypto";
import { createWriteStream } from "node:fs";
import { open } from "node:fs/promises";
import { Readable } from "node:stream";
import { finished, pipeline } from "node:stream/promises";
import { ZipFile } from "yazl";
import { unlessGone, type WalkEntry } from "../directory/walk.ts";
import { offThread } from "../../assembly/off-thread.ts";
import { brandsIn, chainOf, keyringOf, secretsOf } from "../stores/summaries.ts";
import { DATA_PREFIX, MANIFEST_NAME, PACKAGE_FORMAT, type Manifest } from "./manifest.ts";

const CHUNK = 1024 * 1024;

interface PackageOrder {
  out: string;
  entries: WalkEntry[];
  /** Where the copies of the stores lie. The manifest tells of these, not of the originals, which have moved on. */
  staging: string;
  head: Pick<Manifest, "purpose" | "workspace_id" | "created_at" | "release">;
}

export function writePackage(order: PackageOrder, signal?: AbortSignal): Promise<Manifest> {
  return offThread(import.meta.url, writePackageNow, order, signal);
}

export async function writePackageNow({ out, entries, staging, head }: PackageOrder): Promise<Manifest> {
  const manifest: Manifest = {
    format: PACKAGE_FORMAT,
    ...head,
    chain: chainOf(staging, head.workspace_id),
    brands: brandsIn(staging).map((brand) => ({ ...brand, chain: chainOf(staging, brand.id) })),
    keyring: keyringOf(staging),
    secrets: secretsOf(staging),
    files: [],
  };
  const zip = new ZipFile();
  const addAll = async (): Promise<void> => {
    // One file at a time, so the list has the order of the entries. A file that is gone adds an
    // empty list.
    for (const entry of entries) manifest.files.push(...(await addFile(zip, entry)));
    // Added only now, because the hashes it lists are known once the files have been read.
    zip.addBuffer(Buffer.from(JSON.stringify(manifest, undefined, 2)), MANIFEST_NAME);
    zip.end();
  };
  // Both must run together: `addFile` waits until its stream has been read, and that goes on only
  // while the zip's output is drained. Awaiting `addAll` first would stall as soon as the buffers
  // are full.
  await Promise.all([addAll(), pipeline(zip.outputStream, createWriteStream(out, { mode: 0o600, flush: true }))]);
  return manifest;
}

/** Hashes the very bytes that it packs. Gives no record for a file that has been deleted since the walk. */
async function addFile(zip: ZipFile, { rel, abs, kind }: WalkEntry): Promise<Manifest["files"]> {
  const file = await unlessGone(open(abs));
  if (!file) return [];
  const hash = createHash("sha256");
  const source = file.createReadStream({ highWaterMark: CHUNK });
  const stream = Readable.from(hashing(source, hash), { objectMode: false });
  zip.addReadStream(stream, DATA_PREFIX + rel, { mode: 0o100600 });
  // Only after the end of the stream are the hash and `bytesRead` complete. The size is thus what
  // was packed, even if the file grew after the walk.
  await finished(stream);
  return [{ path: rel, bytes: source.bytesRead, sha256: hash.digest("hex"), is_store: kind === "sqlite" }];
}

async function* hashing(chunks: AsyncIterable<Buffer>, hash: Hash): AsyncGenerator<Buffer> {
  for await (const chunk of chunks) {
    hash.update(chunk);
    yield chunk;
  }
}
