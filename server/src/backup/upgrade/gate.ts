import { existsSync } from "node:fs";
import { basename, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { openStore, RECORDS_SEALED_SPECS } from "@plenvaro/core";
import { messageOf } from "@quorvane-ai/kiv-error";
import type { DeclaredFiles } from "../../assembly/files.ts";
import type { Report } from "../../assembly/server.ts";
import { StartError } from "../../program/start-error.ts";
import { parseSecretsKey } from "../../secrets/secrets-key.ts";
import { readImported } from "../after-import.ts";
import { filesOf } from "../directory/classes.ts";
import type { DataDirectory } from "../package/export-workspace.ts";
import { planUpgrade, readSchemaVersions, schemaTargetsOf } from "./plan.ts";
import { readFailureNote, readUpgradeState, recordUpgradeSuccess, writeFailureNote } from "./records.ts";
import type { SchemaVersions, UpgradeFailureNote } from "./records.ts";

export interface GateInput extends DataDirectory {
  release: string;
  secretsKey: string;
  report: Report;
}

/**
 * Calls `open`, which builds the server, only once a backup exists of whatever this release may change, and the stores
 * of every brand are migrated. An upgrade that fails leaves a note and ends the start.
 */
export async function throughUpgradeGate<Opened>(input: GateInput, open: () => Promise<Opened>): Promise<Opened> {
  const { dataDir, release, clock } = input;
  const files = filesOf(input.features);
  const targets = schemaTargetsOf(files);
  const versions = readSchemaVersions(dataDir, targets);
  const [state, earlier] = [readUpgradeState(dataDir), readFailureNote(dataDir)];
  const plan = planUpgrade({ versions, targets, state, release });
  const succeed = (): void =>
    recordUpgradeSuccess(dataDir, { release, at: clock.now(), versions: readSchemaVersions(dataDir, targets) });

  if (!plan.backupNeeded) {
    // What came from a package with its cells open must not wait for its first use to be sealed.
    if (readImported(dataDir).brands.length > 0) migrateAll(input, files, versions);
    const opened = await open();
    if (plan.firstRun || earlier) succeed();
    return opened;
  }

  const isTouched = (): boolean =>
    earlier?.data_touched === true || !isDeepStrictEqual(readSchemaVersions(dataDir, targets), versions);
  const note = (failure: Pick<UpgradeFailureNote, "stage" | "error" | "backup" | "data_touched">): void =>
    writeFailureNote(dataDir, { at: clock.now(), release, previous_release: plan.previousRelease, ...failure });

  let backup: string;
  try {
    // After a failed try the data may be half migrated: the backup from before it is the one to keep.
    backup = backupNamedBy(earlier) ?? (await takeBackup(input, plan.previousRelease));
  } catch (error) {
    note({ stage: "backup", error: messageOf(error), data_touched: isTouched() });
    const problem = `升级前的备份没有做成，所以没有启动（${plan.reason}）：${messageOf(error)}`;
    throw new StartError("upgrade_failed", problem, error);
  }

  // For a kill, which leaves no time to write it.
  note({ stage: "migrate", error: "升级到一半，程序停了", backup, data_touched: true });
  let isMigrated = false;
  try {
    migrateAll(input, files, versions);
    isMigrated = true;
    const opened = await open();
    succeed();
    return opened;
  } catch (error) {
    note({ stage: "migrate", error: messageOf(error), backup, data_touched: isMigrated || isTouched() });
    const advice = `升级前的备份在 ${backup}。换回原来的版本，用 plenvaro import --force 还原它。`;
    throw new StartError("upgrade_failed", `升级没有做成（${plan.reason}）：${messageOf(error)}。${advice}`, error);
  }
}

function backupNamedBy(note: UpgradeFailureNote | undefined): string | undefined {
  return typeof note?.backup === "string" && existsSync(note.backup) ? note.backup : undefined;
}

async function takeBackup(input: GateInput, previousRelease: string | undefined): Promise<string> {
  const { takeUpgradeBackup } = await import("./upgrade-backup.ts");
  return takeUpgradeBackup(input, previousRelease);
}

/** A brand opens most stores at their first use, long after success would have been recorded. */
function migrateAll({ dataDir, clock, secretsKey, report }: GateInput, files: DeclaredFiles, stores: SchemaVersions) {
  const recordsKey = parseSecretsKey(secretsKey);
  for (const path of Object.keys(stores)) {
    const name = basename(path);
    const dbPath = join(dataDir, path);
    const key = recordsKey && Object.hasOwn(RECORDS_SEALED_SPECS, name) && { atRestKey: recordsKey };
    try {
      const store = openStore(name, files.get(name)?.migrations ?? [], { dbPath, clock, ...key });
      const { orphaned } = store.atRest;
      store.close();
      if (orphaned > 0) report(`${dbPath} was sealed with another key`, `${orphaned} records wait for that key`);
    } catch (error) {
      throw new Error(`${path}: ${messageOf(error)}`, { cause: error });
    }
  }
}
