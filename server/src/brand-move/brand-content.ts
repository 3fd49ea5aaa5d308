/*
 * Works out what a brand's export holds and how big it is. contentOf plans the copy and splits it
 * into information and media, with a list of what stays behind; sizeOf turns that into byte counts
 * and adds the blobs, which it lists from the brand's blob store. Sizes of information are partly
 * estimates, since a shared store also holds rows of other brands.
 */
import { join } from "node:path";
import type { BrandMoveSize } from "@plenvaro/api";
import { DATA_KEY_ENV, parseDataKey } from "@plenvaro/data";
import type { Brand } from "../assembly/brand.ts";
import type { Server } from "../assembly/server.ts";
import { backupDirOf, filesOf, planBrandCopy, readStore, sharedTablesOf, quoted, topLevelOf } from "../backup/index.ts";
import type { PlannedFile } from "../backup/index.ts";
import { SECRETS_FILE } from "../secrets/secret-store.ts";
import { storage } from "../storage/feature.ts";

/** The files of a brand that an export takes, and what stays behind, in words for the owner. */
export interface BrandContent {
  info: PlannedFile[];
  media: PlannedFile[];
  skipped: string[];
}

export async function contentOf(
  { id, server, directory }: Brand,
  fetched?: Map<string, string>,
): Promise<BrandContent> {
  const files = filesOf(server.features);
  const { entries, warnings } = await planBrandCopy(
    { dataDir: server.directory, files, fetched },
    {
      workspace_id: id,
      recordsKey: server.atRest.key,
      dataKey: parseDataKey(server.env[DATA_KEY_ENV]),
      purpose: "move",
    },
  );
  const isMedia = ({ entryClass }: PlannedFile): boolean => entryClass === "brand-media-dir";
  // Browser profiles are looked up in the brand's own directory, the files that stay behind in the
  // server's.
  const profiles = topLevelOf(directory, files).filter(({ entryClass }) => entryClass === "browser-profile");
  // Only an explicit `false` is reported; a file that declares nothing about brand rows isn't. The
  // secrets file is left out here because sizeOf reports secrets by their own count.
  const staying = topLevelOf(server.directory, files).filter(
    ({ name }) => name !== SECRETS_FILE && files.get(name)?.brandRows === false,
  );
  return {
    info: entries.filter((entry) => !isMedia(entry)),
    media: entries.filter(isMedia),
    skipped: [
      ...warnings,
      ...profiles.map(({ name }) => `浏览器里的登录（${name}）不带走，到了那边要重新登录`),
      ...staying.map(({ name }) => `${name} 留在这台服务器上`),
    ],
  };
}

export function defaultExportDir({ env, directory }: Server): string {
  return join(backupDirOf(env, directory), "brands");
}

export function nameOf({ id, server }: Pick<Brand, "id" | "server">): string {
  return server.identity.requireWorkspace(id).brand.name;
}

export async function sizeOf(brand: Brand): Promise<BrandMoveSize> {
  const { info, media, skipped } = await contentOf(brand);
  const blobs = await brand.blobs.list("");
  const backends = await brand.server.shared(storage).open();
  const info_items = info.map((entry) => ({ name: entry.rel, bytes: estimateBytes(entry) }));
  // Groups by the first part of the path, so `photos/2024/a.jpg` counts under `photos`. This
  // relies on a slash in the path: without one, indexOf gives -1 and the slice would drop the last
  // character.
  const folders = Map.groupBy(media, ({ rel }) => rel.slice(0, rel.indexOf("/")));
  const media_items = [...folders].map(([name, files]) => ({ name, bytes: total(files) }));
  // Has to come before the totals below, so that media_bytes includes the blobs. Without blobs
  // there is no such item.
  if (blobs.length > 0) media_items.push({ name: "blobs", bytes: total(blobs.map(({ size }) => ({ bytes: size }))) });
  return {
    workspace_id: brand.id,
    brand_name: nameOf(brand),
    info_bytes: total(info_items),
    media_bytes: total(media_items),
    media_files: media.length + blobs.length,
    secrets_count: brand.secrets.list().length,
    secrets_available: brand.secrets.available,
    info_items,
    media_items,
    blob_remote: await backends.read(async (inUse) => inUse.blobs.describe().kind !== "local"),
    skipped,
    default_dir: defaultExportDir(brand.server),
  };
}

export function total(items: readonly { bytes: number }[]): number {
  return items.reduce((sum, { bytes }) => sum + bytes, 0);
}

/** Of a shared store, the part that the brand has of the rows that name a brand. */
function estimateBytes({ abs, bytes, text, treatment }: PlannedFile): number {
  // Text is measured in UTF-8 bytes, since its length would count `é` as one instead of two.
  if (!treatment?.only) return text === undefined ? bytes : Buffer.byteLength(text);
  const { workspace_id, rules } = treatment.only;
  try {
    return readStore(abs, (db) => {
      let [own, all] = [0, 0];
      // A table without the column can't tell whose its rows are, so it counts neither as the
      // brand's nor towards the whole.
      for (const { table } of sharedTablesOf(db, rules).filter(({ columns }) => columns.includes("workspace_id"))) {
        // The comparison gives 1 or 0, so its total is the number of the brand's rows. A row with
        // a NULL workspace_id counts only in `rows`.
        const count = db.prepare(`SELECT count(*) AS rows, total(workspace_id = ?) AS own FROM ${quoted(table)}`);
        const counted = count.get(workspace_id);
        [own, all] = [own + Number(counted?.own), all + Number(counted?.rows)];
      }
      // Takes rows to be of equal size: 25 of 200 rows in a file of 1,000,000 bytes give 125,000.
      // Without rows the division would give NaN.
      return all === 0 ? 0 : Math.round((bytes * own) / all);
    });
  } catch {
    // Only an estimate: the export itself fails on a store that can't be read.
    return 0;
  }
}
