/*
 * Decides whether a start must back up the data before it migrates anything, and puts the reason
 * into words. The targets come from the declared migrations, the current versions from the stores
 * on disk. planUpgrade touches no file: it compares the two, along with the release in the
 * recorded state, and the gate acts on its answer.
 */
import { existsSync } from "node:fs";
import { basename, join } from "node:path";
import type { DeclaredFiles } from "../../assembly/files.ts";
import { brandPlaces } from "../directory/layout.ts";
import { schemaVersionOf } from "../stores/store-file.ts";
import type { SchemaVersions, UpgradeState } from "./records.ts";

export interface UpgradePlan {
  firstRun: boolean;
  empty: boolean;
  releaseChanged: boolean;
  previousRelease: string | undefined;
  advances: { file: string; from: number; to: number }[];
  backupNeeded: boolean;
  reason: string;
}

/** By file name: the version that this release brings a store to. */
export function schemaTargetsOf(files: DeclaredFiles): SchemaVersions {
  // Stores without migrations must go first, since Math.max over an empty list gives -Infinity.
  const stores = [...files].filter(([, { migrations }]) => migrations?.length);
  return Object.fromEntries(
    stores.map(([name, { migrations = [] }]) => [name, Math.max(...migrations.map(({ version }) => version))]),
  );
}

/** Of the stores that exist, in every brand. */
export function readSchemaVersions(dataDir: string, targets: SchemaVersions): SchemaVersions {
  // A place has to be empty or end in a slash, since planUpgrade gets the store's name back with
  // basename.
  const paths = brandPlaces(dataDir).flatMap((place) => Object.keys(targets).map((name) => place + name));
  // A missing store is left out instead of counting as version 0, because planUpgrade takes an
  // empty result for an empty data directory.
  const present = paths.filter((path) => existsSync(join(dataDir, path)));
  return Object.fromEntries(present.map((path) => [path, schemaVersionOf(join(dataDir, path))]));
}

/** Whether this start may change what an older release wrote. */
export function planUpgrade(input: {
  versions: SchemaVersions;
  targets: SchemaVersions;
  state: UpgradeState | undefined;
  release: string;
}): UpgradePlan {
  const { versions, targets, state, release } = input;
  const empty = Object.keys(versions).length === 0;
  const firstRun = state === undefined;
  // Any difference counts, so going back to an older release asks for a backup too.
  const releaseChanged = state !== undefined && state.release !== release;
  // One target can meet several files: with a target of 5, a store at 5 in one place and at 3 in
  // another give a single advance, 3 to 5. A store that is already past the target gives none.
  const advances = Object.entries(targets).flatMap(([name, to]) =>
    Object.entries(versions)
      .filter(([file, from]) => basename(file) === name && from < to)
      .map(([file, from]) => ({ file, from, to })),
  );
  // A first run over existing data needs a backup even without advances, since nothing tells which
  // release wrote it. An empty directory has nothing to save.
  const backupNeeded = !empty && (firstRun || releaseChanged || advances.length > 0);
  const plan = { firstRun, empty, releaseChanged, previousRelease: state?.release, advances, backupNeeded };
  return { ...plan, reason: reasonOf(plan, release) };
}

function reasonOf(plan: Omit<UpgradePlan, "reason">, release: string): string {
  if (plan.empty) return "数据目录是空的，全新安装";
  if (plan.advances.length > 0) {
    return `迁移版本将前进：${plan.advances.map(({ file, from, to }) => `${file} ${from}→${to}`).join("、")}`;
  }
  if (plan.releaseChanged) return `版本从 ${plan.previousRelease} 升到 ${release}`;
  return plan.firstRun ? "这台机器上第一次跑升级闸，上一版是什么不知道" : "没有要动数据的迹象";
}
