/*
 * Keeps what upgrades leave behind as JSON files in the data directory: the state of the last
 * success, the note of a failed try and the warnings of a backup. The gate reads state and note
 * before it plans, writes a note before it migrates, and has it removed on success. The readers
 * check only the few fields that they name and cast the rest, so a caller should still check the
 * others, as the gate does with `backup`.
 */
import { rmSync } from "node:fs";
import { join } from "node:path";
import { writeJsonFile } from "@plenvaro/core";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { readRecord } from "../directory/layout.ts";
import { UPGRADE_BACKUP_WARNING_FILE, UPGRADE_FAILURE_FILE, UPGRADE_STATE_FILE } from "../files.ts";

/** By a store's path in the data directory. */
export type SchemaVersions = Readonly<Record<string, number>>;

/** Of the last upgrade that succeeded. */
export interface UpgradeState {
  release: string;
  at: string;
  versions: SchemaVersions;
}

/** What the desktop shell shows after an upgrade has failed. */
export interface UpgradeFailureNote {
  at: string;
  release: string;
  previous_release?: string | undefined;
  stage: "backup" | "migrate";
  error: string;
  /**
   * The next try uses this package again if the file still exists, instead of backing up data that
   * may be half migrated.
   */
  backup?: string | undefined;
  /**
   * Once true, it stays true through further failed tries, since the gate carries it over from the
   * earlier note.
   */
  data_touched: boolean;
}

/** A damaged record counts as none, which only costs a backup. */
export function readUpgradeState(dataDir: string): UpgradeState | undefined {
  const state = readRecord(join(dataDir, UPGRADE_STATE_FILE));
  return typeof state?.release === "string" && isRecord(state.versions)
    ? (state as unknown as UpgradeState)
    : undefined;
}

export function readFailureNote(dataDir: string): UpgradeFailureNote | undefined {
  const note = readRecord(join(dataDir, UPGRADE_FAILURE_FILE));
  const isNote = typeof note?.release === "string" && typeof note.error === "string";
  return isNote ? (note as unknown as UpgradeFailureNote) : undefined;
}

export function writeFailureNote(dataDir: string, note: UpgradeFailureNote): void {
  writeJsonFile(join(dataDir, UPGRADE_FAILURE_FILE), note);
}

export function writeBackupWarnings(dataDir: string, warnings: readonly string[]): void {
  const path = join(dataDir, UPGRADE_BACKUP_WARNING_FILE);
  // An empty list removes the file, so that old warnings don't outlive a backup that had none.
  if (warnings.length > 0) writeJsonFile(path, { warnings });
  else rmSync(path, { force: true });
}

/**
 * The state goes first. A kill between the two steps leaves a stale note, which the next start
 * clears when it succeeds; the other order could lose the path of the backup while the old state
 * still stands.
 */
export function recordUpgradeSuccess(dataDir: string, state: UpgradeState): void {
  writeJsonFile(join(dataDir, UPGRADE_STATE_FILE), state);
  rmSync(join(dataDir, UPGRADE_FAILURE_FILE), { force: true });
}
