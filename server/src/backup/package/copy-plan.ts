import { join, resolve } from "node:path";
import { LocalBlobStore } from "@plenvaro/blob";
import { systemClock } from "@plenvaro/core";
import { messageOf } from "@quorvane-ai/kiv-error";
import type { DeclaredFiles } from "../../assembly/files.ts";
import { BLOBS_DIRECTORY, BRANDS_DIRECTORY, EVENTS_FILE } from "../../assembly/own-files.ts";
import { PROGRESS_FILE } from "../../assembly/background/progress.ts";
import { BackupError } from "../backup-error.ts";
import { declarationOf, isBrandClass, staysHere, type EntryClass } from "../directory/classes.ts";
import { brandPlaces, isInsidePath, readJson, topLevelOf } from "../directory/layout.ts";
import { walk, type WalkEntry } from "../directory/walk.ts";
import { placeOf } from "../stores/identity.ts";
import { extractSharedJson } from "../stores/shared-json.ts";
import type { CopyTreatment } from "../stores/store-copy.ts";
import { brandsIn } from "../stores/summaries.ts";

export interface PlannedFile extends WalkEntry {
  entryClass: EntryClass;
  /** In place of what the file holds. */
  text?: string;
  treatment?: CopyTreatment;
}

/** What a copy will hold, and what it passes over that somebody might miss. */
export interface CopyPlan {
  entries: PlannedFile[];
  warnings: string[];
}

export interface CopySource {
  dataDir: string;
  files: DeclaredFiles;
  /** By name: stores that don't lie in the data directory, and were fetched into these files. */
  fetched?: ReadonlyMap<string, string> | undefined;
}

export interface BrandCopy {
  workspace_id: string;
  recordsKey: Uint8Array | undefined;
  dataKey?: Uint8Array | undefined;
  purpose: "cloud" | "move";
}

/** All brands as they lie on the disk. What nobody declared is taken along, and so are the blobs. */
export async function planBackup(source: CopySource, blobDir: string, backupDir: string): Promise<CopyPlan> {
  const plan: CopyPlan = { entries: [], warnings: [] };
  for (const place of brandPlaces(source.dataDir)) {
    for (const { name, abs, entryClass } of entriesAt(source, place)) {
      const isApart = [blobDir, backupDir].includes(abs) || [BRANDS_DIRECTORY, BLOBS_DIRECTORY].includes(place + name);
      // Closing any descriptor of a lock file would drop the lock.
      if (isApart || staysHere(entryClass) || name.endsWith(".lock")) continue;
      await addTree(plan, abs, place + name, { entryClass });
    }
  }
  await addTree(plan, blobDir, BLOBS_DIRECTORY, { entryClass: "shared-dir" });
  return inOrder({ ...plan, entries: plan.entries.filter(({ abs }) => !abs.startsWith(join(backupDir, "/"))) });
}

/** One brand, laid out as the startup brand of a directory of its own. Only what is declared, and no blobs. */
export async function planBrandCopy(source: CopySource, copy: BrandCopy): Promise<CopyPlan> {
  const { workspace_id, recordsKey, dataKey, purpose } = copy;
  const plan: CopyPlan = { entries: [], warnings: [] };
  // The cloud copy of a server with one brand keeps what is no brand's too, such as its settings and sessions.
  const isWhole = purpose === "cloud" && brandsIn(source.dataDir).length === 1;
  const own = entriesAt(source, placeOf(source.dataDir, workspace_id));
  const shared = entriesAt(source, "").filter(({ entryClass }) => entryClass.startsWith("shared-"));

  for (const { name, entryClass } of own) {
    if (entryClass === "unclassified") plan.warnings.push(`不认识 ${name}，没有带上`);
  }
  for (const { name, abs, isDir, entryClass } of [...own.filter((each) => isBrandClass(each.entryClass)), ...shared]) {
    const file = declarationOf(name, isDir, source.files);
    if (!file || name === BRANDS_DIRECTORY || name === BLOBS_DIRECTORY) continue;
    if (purpose === "cloud" && file.cloud === false) continue;
    const treatment: CopyTreatment = { recordsKey, dataKey, scrubs: (purpose === "cloud" && file.cloud) || undefined };
    if (isWhole || file.of === "brand") await addTree(plan, abs, name, { entryClass, ...(!isDir && { treatment }) });
    else if (entryClass === "shared-db" && file.brandRows !== false) {
      const only = { workspace_id, rules: file.brandRows };
      await addTree(plan, abs, name, { entryClass, treatment: { ...treatment, only } });
    } else if (entryClass === "shared-json") {
      const share = extractSharedJson(file, readJson(abs), workspace_id);
      if (share !== undefined) await addTree(plan, abs, name, { entryClass, text: JSON.stringify(share) });
    }
  }
  return inOrder(plan);
}

export async function addBrandBlobs(plan: CopyPlan, blobDir: string, workspace_id: string): Promise<void> {
  const blobs = new LocalBlobStore({ directory: blobDir, clock: systemClock });
  const own = new Set((await blobs.list(`${workspace_id}/`)).map(({ key }) => blobs.pathOf(key)));
  for await (const entry of walk(blobDir, BLOBS_DIRECTORY)) {
    if (own.has(entry.abs)) plan.entries.push({ ...entry, entryClass: "shared-dir" });
  }
}

function entriesAt({ dataDir, files, fetched = new Map<string, string>() }: CopySource, place: string) {
  const found = topLevelOf(join(dataDir, place), files).map((each) => ({
    ...each,
    abs: resolve(dataDir, place, each.name),
  }));
  if (place !== "") return found;
  const elsewhere = [...fetched].map(([name, abs]) => ({ name, abs, isDir: false, entryClass: "shared-db" as const }));
  return [...found.filter(({ name }) => !fetched.has(name)), ...elsewhere];
}

async function addTree(plan: CopyPlan, abs: string, rel: string, how: Omit<PlannedFile, keyof WalkEntry>) {
  const onLink = (link: string): void => {
    if (link === rel && how.entryClass !== "unclassified") throw new Error("它是一个链接");
    plan.warnings.push(`${link} 是一个链接，没有带上`);
  };
  try {
    for await (const entry of walk(abs, rel, onLink)) {
      if (isInsidePath(entry.rel)) plan.entries.push({ ...entry, ...how });
      else plan.warnings.push(`${entry.rel} 的名字写不进包里，没有带上`);
    }
  } catch (error) {
    const problem = `读不了 ${abs}（${messageOf(error)}）`;
    if (how.entryClass !== "unclassified") throw new BackupError("export_failed", problem, error);
    plan.warnings.push(`${problem}，没有带上`);
  }
}

/**
 * The stores are copied one after another while the server works. The listeners' cursors go first and the log last: so
 * the log tells of all that the records show, and no listener skips an event whose effect the copy lacks.
 */
function inOrder({ entries, warnings }: CopyPlan): CopyPlan {
  const rank = ({ rel }: PlannedFile): number => (rel === PROGRESS_FILE ? 0 : rel === EVENTS_FILE ? 2 : 1);
  return { entries: entries.toSorted((a, b) => rank(a) - rank(b)), warnings };
}
