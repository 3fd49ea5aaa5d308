import type { Dirent } from "node:fs";
import { readdir, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { StorageError, type UnitChange, type UnitDescriptor } from "@quorvane-ai/kiv-storage";
import { syncDirectory, withFileLock } from "@quorvane-ai/kiv-util-fs";
import type { JsonValue } from "@quorvane-ai/kiv-util-values";
import { isPlainRecord } from "@quorvane-ai/trellon-volatile";
import type { UnitFiles } from "./open-unit.ts";
import { readText } from "./read-text.ts";
import { parseUnit } from "./unit-document.ts";
import { applyChanges, emptyState, isReadable, type UnitState } from "./unit-state.ts";
import { notDurable, writeAtomic } from "./write-atomic.ts";

const GLOBAL_FILE = "global.json";
/** There as long as records of the single file are still to be carried over. */
const CARRY_OVER_MARK = ".carry-over";
/** Record keys become file names. */
const SAFE_KEY_RE = /^[A-Za-z0-9_-][A-Za-z0-9._-]{0,199}$/;

/** Keeps each record of a unit in a file of its own: `<unit>/<table>/<key>.json`. */
export class RecordFiles implements UnitFiles {
  private readonly descriptor: UnitDescriptor;
  private readonly directory: string;

  constructor(descriptor: UnitDescriptor, directory: string) {
    this.descriptor = descriptor;
    this.directory = directory;
  }

  async load(): Promise<UnitState> {
    const { state, isWhole } = await this.loadPerRecordState();
    const single = isWhole ? undefined : await this.readSingleFile();
    if (single === undefined) return state;
    return withFileLock(this.directory, async () => {
      const found = await this.loadPerRecordState();
      // Otherwise another process has just done it.
      if (!found.isWhole) await this.bootstrapLegacyUnit(single, found.state);
      return found.state;
    });
  }

  async store(state: UnitState, changes: readonly UnitChange[]): Promise<UnitState> {
    const unsafe = changes.find((change) => change.kind !== "global" && !SAFE_KEY_RE.test(change.key));
    if (unsafe !== undefined) {
      throw new StorageError("malformed-medium", `unit '${this.descriptor.name}': a record key can't be a file name`);
    }
    for (const [index, change] of changes.entries()) {
      try {
        await this.storeChange(change);
      } catch (cause) {
        if (index === 0) throw cause;
        const text = `unit '${this.descriptor.name}': only ${index} of ${changes.length} changes were written`;
        throw new StorageError("unknown-state", text, { cause });
      }
    }
    applyChanges(state, changes);
    return state;
  }

  /** What there is in files of their own. Not whole: nothing at all, or a carry-over that broke off. */
  private async loadPerRecordState(): Promise<{ readonly state: UnitState; readonly isWhole: boolean }> {
    const { descriptor, directory } = this;
    const state = emptyState(descriptor);
    const entries = await readdir(directory, { withFileTypes: true }).catch(
      (error: NodeJS.ErrnoException): Dirent[] => {
        if (error.code === "ENOENT") return [];
        throw error;
      },
    );
    let hasData = false;
    for (const entry of entries) {
      const { name } = entry;
      const records = entry.isFile() ? undefined : state.tables.get(name);
      if (records !== undefined) await this.loadTableRecords(name, records);
      const isGlobal = name === GLOBAL_FILE && descriptor.hasGlobal;
      if (isGlobal) state.global = (await this.readRecord(join(directory, name))) ?? null;
      hasData ||= isGlobal || records !== undefined;
    }
    return { state, isWhole: hasData && !entries.some(({ name }) => name === CARRY_OVER_MARK) };
  }

  private async loadTableRecords(table: string, records: Map<string, JsonValue>): Promise<void> {
    for (const entry of await readdir(join(this.directory, table), { withFileTypes: true })) {
      const key = entry.name.replace(/\.json$/, "");
      if (entry.isDirectory() || key === entry.name || !SAFE_KEY_RE.test(key)) continue;
      const record = await this.readRecord(join(this.directory, table, entry.name));
      if (record !== undefined) records.set(key, record);
    }
  }

  private async readRecord(path: string): Promise<JsonValue | undefined> {
    const text = await readText(path);
    return text === undefined ? undefined : parseRecord(text, this.descriptor);
  }

  /** The unit as it was kept before its records had files of their own. */
  private async readSingleFile(): Promise<UnitState | undefined> {
    const text = await readText(`${this.directory}.json`);
    const unit = text === undefined ? undefined : parseUnit(text, this.descriptor);
    return unit === undefined || "problem" in unit ? undefined : unit;
  }

  /** Gives the records files of their own. The mark tells the next opening to go on if this one breaks off. */
  private async bootstrapLegacyUnit(single: UnitState, state: UnitState): Promise<void> {
    const mark = join(this.directory, CARRY_OVER_MARK);
    await writeAtomic(mark, "");
    for (const [table, records] of single.tables) {
      for (const [key, record] of records) {
        if (!SAFE_KEY_RE.test(key) || state.tables.get(table)?.has(key)) continue;
        const change: UnitChange = { kind: "put", table, key, record };
        await this.storeChange(change);
        applyChanges(state, [change]);
      }
    }
    await rm(mark);
    await syncDirectory(this.directory);
  }

  private async storeChange(change: UnitChange): Promise<void> {
    const path = join(
      this.directory,
      change.kind === "global" ? GLOBAL_FILE : join(change.table, `${change.key}.json`),
    );
    if (change.kind === "delete") return removeRecordFile(path);
    const record = change.kind === "global" ? change.value : change.record;
    await writeAtomic(path, `${JSON.stringify({ version: this.descriptor.version, record })}\n`);
  }
}

/** Nothing for a text that isn't a record, or not one that this version of the unit can read. */
function parseRecord(text: string, descriptor: UnitDescriptor): JsonValue | undefined {
  let file: unknown;
  try {
    file = JSON.parse(text);
  } catch {
    return undefined;
  }
  return isPlainRecord(file) && isReadable(file.version, descriptor) ? (file.record as JsonValue) : undefined;
}

async function removeRecordFile(path: string): Promise<void> {
  await rm(path, { force: true });
  await syncDirectory(dirname(path)).catch((error: NodeJS.ErrnoException) => {
    // A table that never had a record has no directory.
    if (error.code !== "ENOENT") throw notDurable(path, error);
  });
}
