/*
 * Turns a package back into files and accepts it only if all of it agrees with its manifest. The
 * manifest is read first, since it decides which entries are extracted and what size and hash each
 * must have. The event logs are checked last, because they are read from the extracted stores. A
 * failure at any step rejects the whole package, and what was written up to then stays in the
 * directory.
 */
import { createHash } from "node:crypto";
import { createWriteStream } from "node:fs";
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { buffer } from "node:stream/consumers";
import { pipeline } from "node:stream/promises";
import { crc32 } from "node:zlib";
import { messageOf } from "@quorvane-ai/kiv-error";
import { openPromise, type Entry, type ZipFile } from "yauzl";
import { BackupError } from "../backup-error.ts";
import { isBrandId, isInsidePath } from "../directory/layout.ts";
import { offThread } from "../../assembly/off-thread.ts";
import { validSqlite } from "../stores/store-file.ts";
import { brandsIn, chainOf, verifyImported } from "../stores/summaries.ts";
import { DATA_PREFIX, Manifest, MANIFEST_NAME, PACKAGE_FORMAT } from "./manifest.ts";

const MAX_MANIFEST_BYTES = 256 * 1024 * 1024;

/** Unpacks into an empty directory and verifies all of it: every file's hash, every store, and every brand's log. */
export async function unpackVerified(pkg: string, into: string): Promise<Manifest> {
  try {
    return await offThread(import.meta.url, unpackNow, { pkg, into });
  } catch (error) {
    throw new BackupError("bad_package", `${pkg} 用不了：${messageOf(error)}`, error);
  }
}

export async function unpackNow({ pkg, into }: { pkg: string; into: string }): Promise<Manifest> {
  // Entries are read after the listing has ended, so yauzl must not close the file at the last
  // one. Strict names make it refuse a backslash instead of turning it into a slash.
  const zip = await openPromise(pkg, { autoClose: false, strictFileNames: true });
  try {
    const entries = new Map((await Array.fromAsync(zip.eachEntry())).map((entry) => [entry.fileName, entry]));
    const manifest = await readManifest(zip, entries.get(MANIFEST_NAME));
    for (const file of manifest.files) await extract(zip, entries.get(DATA_PREFIX + file.path), file, into);
    assertLogs(into, manifest);
    return manifest;
  } finally {
    zip.close();
  }
}

async function readManifest(zip: ZipFile, entry: Entry | undefined): Promise<Manifest> {
  // Checked before the read, because the manifest is held in memory as a whole.
  if (!entry || entry.uncompressedSize > MAX_MANIFEST_BYTES) throw new Error("这不是 Plenvaro 的备份包");
  const bytes = await buffer(await zip.openReadStreamPromise(entry));
  // The one entry that has no hash.
  if (crc32(bytes) !== entry.crc32) throw new Error("清单损坏");
  const json = JSON.parse(bytes.toString()) as { format?: number } | null;
  // Comes before the schema, so that a package of format 2 with another shape asks for an upgrade
  // instead of being called damaged. A missing format counts as 0 and fails at the schema.
  if ((json?.format ?? 0) > PACKAGE_FORMAT) throw new Error("这个包是更新版本的 Plenvaro 导出的，请先升级 Plenvaro");
  const manifest = Manifest.safeParse(json).data;
  if (!manifest) throw new Error("清单损坏");
  return manifest;
}

async function extract(zip: ZipFile, entry: Entry | undefined, file: Manifest["files"][number], into: string) {
  const { path, bytes, sha256, is_store } = file;
  // The path comes from the package, so it is checked before it is joined to the directory.
  if (!isInsidePath(path)) throw new Error(`包里有不合法的路径：${path}`);
  // A missing entry gives undefined, which equals no size, so one test covers both cases.
  if (entry?.uncompressedSize !== bytes) throw new Error(`${path} 缺失或大小不对`);
  const dest = join(into, path);
  const hash = createHash("sha256");
  await mkdir(dirname(dest), { recursive: true, mode: 0o700 });
  // The hash is taken while the bytes pass to disk, so no file is held in memory as a whole. The
  // "wx" flag fails on a file that exists, and so on a path listed twice.
  await pipeline(
    await zip.openReadStreamPromise(entry),
    async function* (chunks: AsyncIterable<Buffer>) {
      for await (const chunk of chunks) {
        hash.update(chunk);
        yield chunk;
      }
    },
    createWriteStream(dest, { flags: "wx", mode: 0o600 }),
  );
  if (hash.digest("hex") !== sha256) throw new Error(`${path} 的校验对不上`);
  if (is_store && !validSqlite(dest)) throw new Error(`${path} 不是完好的数据库`);
}

function assertLogs(dir: string, { brands, workspace_id, chain }: Manifest): void {
  const ids = (list: { id: string }[]): string => JSON.stringify(list.map(({ id }) => id));
  // The order counts too: a, b against b, a is a mismatch.
  if (ids(brandsIn(dir)) !== ids(brands) || !brands.every(({ id }) => isBrandId(id))) {
    throw new Error("包里的品牌和清单对不上");
  }
  if (chainOf(dir, workspace_id).count !== chain.count) throw new Error(`${workspace_id} 的事件日志不完整`);
  for (const { id, chain: expected } of brands) {
    const verdict = verifyImported(dir, id);
    if (!verdict.ok) throw new Error(`${id} 的事件链在 ${verdict.broken_at} 断了（${verdict.reason}）`);
    // Links that hold don't show that the end of a log is gone. Where the manifest counts 10
    // events and 8 sound ones are found, the count tells.
    const isWhole = verdict.events === expected.count && chainOf(dir, id).last_hash === expected.last_hash;
    if (!isWhole) throw new Error(`${id} 的事件日志不完整`);
  }
}
