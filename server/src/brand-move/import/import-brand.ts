/*
 * Brings a brand package into this server. Media alone goes straight into the running brand. With
 * records, everything is unpacked into a staging directory, fitIn checks the stores and rewrites
 * ids, and the map it returns is then applied to media and credentials, so that all of them agree.
 * The last step renames the staging directory to the arrival directory, where admitRecords and
 * welcomeBrand pick it up.
 */
import { mkdirSync, renameSync } from "node:fs";
import { join } from "node:path";
import type { BrandImportResult } from "@plenvaro/api";
import type { DeclaredFiles } from "../../assembly/files.ts";
import type { Server } from "../../assembly/server.ts";
import {
  fetchStores,
  filesOf,
  isBrandClass,
  isStoreName,
  makeStaging,
  mergeBrand,
  topLevelOf,
} from "../../backup/index.ts";
import { total } from "../brand-content.ts";
import { SECRETS_ENTRY } from "../container/format.ts";
import { extractTo, readEntry, type BrandPackage } from "../container/read-container.ts";
import { openSecrets, type CredentialRecord } from "../container/sealed-secrets.ts";
import { ARRIVAL_DIRECTORY } from "../files.ts";
import type { PackageSet } from "../inspect.ts";
import type { JobControl } from "../jobs.ts";
import { announceArrival, MEDIA, RECORDS } from "./arrival.ts";
import { fitIn, type Fitting } from "./fit-in.ts";
import { bringMedia, placeOfEntry, stageMedia } from "./media.ts";
import { reidText } from "./reid.ts";

export interface ImportOrder {
  set: PackageSet;
  asCopy: boolean;
  importer_id: string;
  /**
   * Already opened, and still under the ids that the package uses.
   */
  credentials: CredentialRecord[];
}

export async function readCredentials(pkg: BrandPackage, password: string): Promise<CredentialRecord[]> {
  const chunks: Buffer[] = [];
  // Each chunk is copied, so it stays right even if the reader uses its buffer again.
  await readEntry(pkg, SECRETS_ENTRY, (chunk) => chunks.push(Buffer.from(chunk)));
  // The id in the header is the one they were sealed for, also when the brand is to become a copy.
  return openSecrets(Buffer.concat(chunks), password, pkg.header.brand.workspace_id);
}

/**
 * Unpacks, verifies and re-identifies a brand, and leaves it for the next start. A running server holds rights,
 * settings and the end of the log in memory, and could not take the rows of many files as one.
 */
export async function importBrand(server: Server, order: ImportOrder, job: JobControl): Promise<BrandImportResult> {
  const { set, asCopy, importer_id } = order;
  const { directory: dataDir } = server;
  const files = filesOf(server.features);
  const source_id = set.header.brand.workspace_id;
  // Skipped entries advance the job too, so the count doesn't fall short of this.
  job.expect(total(set.all.flatMap(({ header }) => header.entries)));
  using staging = makeStaging(dataDir);
  const [staged, media] = [join(staging.path, RECORDS), join(staging.path, MEDIA)];

  if (!set.info) {
    // No ids change here, so `String` serves as a rewrite that gives back its text.
    const skipped = set.media ? await stageMedia(set.media, { into: media, files, rewrite: String }, job) : [];
    await bringMedia(server.brands.forWorkspace(source_id), media);
    return { workspace_id: source_id, restart_required: false, reidentified: false, secrets: 0, skipped };
  }

  const skipped = await stageRecords(set.info, staged, files, job);
  using fetching = makeStaging(dataDir);
  const fetched = await fetchStores(server, fetching.path);
  // fitIn looks for colliding keys in `live`: the fetched copy if there is one, or else the path
  // in the data directory.
  const stores = storesIn(staged, files).map((store) => ({
    ...store,
    live: fetched.get(store.name) ?? join(dataDir, store.name),
  }));
  const map = await fitIn({ dataDir, staged, workspace_id: source_id, asCopy, importer_id, stores }, job.signal);
  const rewrite = reidText(map);
  // The map holds the brand's own id only for a copy; otherwise the brand keeps it.
  const workspace_id = map.subs.get(source_id) ?? source_id;
  {
    // What would fail at the start is told now, to somebody who is looking.
    using trial = makeStaging(dataDir);
    await mergeBrand({ dataDir, files, workspace_id, staged, into: trial.path });
  }
  // Only after fitIn, since blob keys, subjects and paths are rewritten with its map.
  if (set.media) skipped.push(...(await stageMedia(set.media, { into: media, files, rewrite }, job)));

  // The last chance to cancel: from here on it runs through to the rename.
  job.signal.throwIfAborted();
  const credentials = order.credentials.map(({ id, fields }) => ({ id: rewrite(id), fields }));
  // The note goes into the staging directory, and so arrives together with the records. It carries
  // the new id, by which welcomeBrand knows the brand.
  announceArrival(server, staging.path, { workspace_id, importer_id }, credentials);
  renameSync(staging.path, join(dataDir, ARRIVAL_DIRECTORY));
  // `map.subs` alone doesn't count, since people who are matched to their ids here are in it too.
  const reidentified = asCopy || map.exact.size > 0;
  return { workspace_id, restart_required: true, reidentified, secrets: credentials.length, skipped };
}

/** Gives what this server has no place for. */
async function stageRecords(pkg: BrandPackage, into: string, files: DeclaredFiles, job: JobControl): Promise<string[]> {
  const skipped: string[] = [];
  mkdirSync(into, { mode: 0o700 });
  for (const { path, bytes } of pkg.header.entries) {
    job.advance(bytes);
    // Not a file of the brand: readCredentials reads this entry.
    if (path === SECRETS_ENTRY) continue;
    const { rel, entryClass } = placeOfEntry(path, files);
    const hasPlace = isBrandClass(entryClass) || entryClass === "shared-db" || entryClass === "shared-json";
    // The relative path is kept, because storesIn finds a store's declaration by its name.
    if (hasPlace) await extractTo(pkg, path, join(into, rel), job.signal);
    else skipped.push(`不认识 ${rel}，没有导入`);
  }
  return skipped;
}

function storesIn(staged: string, files: DeclaredFiles): Omit<Fitting["stores"][number], "live">[] {
  return topLevelOf(staged, files)
    .filter(({ name, isDir }) => !isDir && isStoreName(name))
    .map(({ name, entryClass }) => {
      // The migrations bring a store from an older package up to date in fitIn, before its rows
      // are compared.
      const { migrations = [], brandRows: rules } = files.get(name) ?? {};
      return { name, isShared: entryClass === "shared-db", migrations, rules };
    });
}
