/*
 * Writes a brand out as package files, one for its records and one for its media. Record files are
 * copied to a staging directory first, media files are read where they lie, blobs come out of the
 * store and credentials are sealed in memory. Each becomes an EntrySource: a size that is
 * announced now, and a `pipeTo` that reads the bytes later, when writeContainer asks. What changes
 * in between shows as a wrong size and fails the export.
 */
import { open, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import type { BrandExportResult, BrandPart } from "@plenvaro/api";
import type { Brand } from "../assembly/brand.ts";
import { RELEASE } from "../assembly/release.ts";
import { fetchStores, makeStaging, stageCopies, stampOf, type PlannedFile } from "../backup/index.ts";
import { contentOf, nameOf, total } from "./brand-content.ts";
import { pipeRange } from "./container/chunks.ts";
import { BLOBS_PREFIX, BRAND_FORMAT, FILES_PREFIX, SECRETS_ENTRY, type Header } from "./container/format.ts";
import { sealSecrets } from "./container/sealed-secrets.ts";
import { writeContainer, type EntrySource } from "./container/write-container.ts";
import type { JobControl } from "./jobs.ts";

export interface ExportOrder {
  outDir: string;
  parts: readonly BrandPart[];
  /** Without one the credentials stay behind. */
  password: string | undefined;
}

/** One file for each part, or after a failure none. The records in them are open: only the credentials are sealed. */
export async function exportBrand(brand: Brand, order: ExportOrder, job: JobControl): Promise<BrandExportResult> {
  const { outDir, parts, password } = order;
  const { signal } = job;
  // Both stagings have to outlive the writing below, since the sources open their files only then.
  using fetching = makeStaging(brand.server.directory);
  const { info, media, skipped } = await contentOf(brand, await fetchStores(brand.server, fetching.path));
  using staging = makeStaging(brand.server.directory);
  const sources: Record<BrandPart, EntrySource[]> = { info: [], media: [] };
  if (parts.includes("info")) {
    sources.info = await fileSources(await stageCopies(info, staging.path, signal), signal);
    if (password !== undefined) sources.info.push(await secretsSource(brand, password));
  }
  if (parts.includes("media")) {
    // blobSources adds to `skipped`, so it has to finish before a header is written.
    sources.media = [...(await fileSources(media, signal)), ...(await blobSources(brand, skipped, signal))];
  }

  const created_at = brand.clock.now();
  // One head serves both files, so the media file too tells of credentials that lie in the other.
  // For a brand with 3 of them and no password, `included` is false and `count` is 3.
  const included = sources.info.some(({ path }) => path === SECRETS_ENTRY);
  const secrets = { included, count: brand.secrets.list().length };
  const head: Omit<Header, "entries" | "kind"> = {
    format: BRAND_FORMAT,
    brand: { workspace_id: brand.id, name: nameOf(brand) },
    created_at,
    app_version: RELEASE,
    platform: process.platform,
    secrets,
    skipped,
  };
  const sizes = { info_bytes: total(sources.info), media_bytes: total(sources.media) };
  job.expect(sizes.info_bytes + sizes.media_bytes);
  const files: string[] = [];
  try {
    // A part that is named twice is written once.
    for (const kind of new Set(parts)) {
      const path = join(outDir, `${brand.id}-${stampOf(created_at)}-${kind}.plenvaro-brand`);
      await writeContainer(path, { ...head, kind }, sources[kind], job.advance);
      // Listed only when whole: the one that fails is cleared up by writeContainer, the earlier
      // ones below.
      files.push(path);
    }
  } catch (error) {
    for (const path of files) await rm(path, { force: true });
    throw error;
  }
  return { files, sizes, secrets, skipped };
}

async function fileSources(entries: readonly PlannedFile[], signal: AbortSignal): Promise<EntrySource[]> {
  const sources: EntrySource[] = [];
  for (const { rel, abs } of entries) {
    sources.push({
      path: FILES_PREFIX + rel,
      bytes: (await stat(abs)).size,
      async pipeTo(sink) {
        await using file = await open(abs);
        // The size as it is now, not as announced. If 100 bytes grew to 120, all 120 are sent and
        // writeEntry refuses them; a read that stopped at 100 would hide the change.
        await pipeRange(file, { start: 0, bytes: (await file.stat()).size }, sink, signal);
      },
    });
  }
  return sources;
}

async function secretsSource({ id, secrets }: Brand, password: string): Promise<EntrySource> {
  const records = (secrets.available ? secrets.list() : []).flatMap(({ connection_id }) => {
    const fields = secrets.get(connection_id);
    return fields ? [{ id: connection_id, fields }] : [];
  });
  const sealed = await sealSecrets(records, password, id);
  return { path: SECRETS_ENTRY, bytes: sealed.length, pipeTo: async (sink) => sink(sealed) };
}

/** Through the store, one at a time: so they come from a bucket as from a directory, and without this server's keys. */
async function blobSources({ blobs }: Brand, skipped: string[], signal: AbortSignal): Promise<EntrySource[]> {
  const sources: EntrySource[] = [];
  for (const { key } of await blobs.list("")) {
    signal.throwIfAborted();
    const found = await blobs.head(key);
    // It can be gone since the listing. An encrypted one is also read, since its head alone
    // doesn't show that its bytes can be had.
    if (!found || (found.encrypted && !(await blobs.get(key))?.bytes)) {
      skipped.push(`${key} 已经删除，没有带上`);
      continue;
    }
    const { size, subject_ref, content_type, filename, extra } = found;
    // Numbered by what is kept: if the second of three is skipped, the others become 0 and 1. The
    // real key travels in `blob`.
    sources.push({
      path: BLOBS_PREFIX + sources.length,
      bytes: size,
      blob: { key, subject_ref, content_type, filename, extra },
      async pipeTo(sink) {
        signal.throwIfAborted();
        // If it was deleted meanwhile, 0 bytes are sent, and for an announced 500 writeEntry stops
        // the export.
        return sink((await blobs.get(key))?.bytes ?? new Uint8Array());
      },
    });
  }
  return sources;
}
