import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { StorageError, type UnitChange, type UnitDescriptor } from "@quorvane-ai/kiv-storage";
import { syncDirectory, withFileLock, writeFileAtomic } from "@quorvane-ai/kiv-util-fs";
import type { JsonValue } from "@quorvane-ai/kiv-util-values";
import { isPlainRecord } from "@quorvane-ai/trellon-volatile";
import type { UnitFiles } from "./open-unit.ts";
import { PRIVATE } from "./private-files.ts";
import { readText } from "./read-text.ts";
import { parseUnit } from "./unit-document.ts";
import { applyChanges, emptyState, isReadable, type UnitState } from "./unit-state.ts";

const GLOBAL_FILE = "global.json";
/** There as long as records of the single file are still to be carried over. */
const CARRY_OVER_MARK = ".carry-over";
/** Record keys become file names. */
const SAFE_KEY_RE = /^[A-Za-z0-9_-][A-Za-z0-9._-]{0,199}$/;

/** Keeps each record of a unit in a file of its own: `<unit>/<table>/<key>.json`. */
export class RecordFiles implements UnitFiles {
  private readonly descriptor: UnitDescriptor;
  private readonly directory: string;

  /** `path` is where the unit's single file would be. */
  constructor(descriptor: UnitDescriptor, path: string) {
    this.descriptor = descriptor;
    this.directory = path.replace(/\.json$/, "");
  }

  async load(): Promise<UnitState> {
    const { state, isWhole } = await this.read();
    const single = isWhole ? undefined : await this.readSingleFile();
    if (single === undefined) return state;
    return withFileLock(this.directory, async () => {
      const found = await this.read();
      // Otherwise another process has just done it.
      if (!found.isWhole) await this.carryOver(single, found.state);
      return found.state;
    });
  }

  async store(state: UnitState, changes: readonly UnitChange[]): Promise<UnitState> {
    const unsafe = changes.find((change) => change.kind === "put" && !SAFE_KEY_RE.test(change.key));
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
  private async read(): Promise<{ readonly state: UnitState; readonly isWhole: boolean }> {
    const { descriptor, directory } = this;
    const state = emptyState(descriptor);
    const names = await readdir(directory).catch((error: NodeJS.ErrnoException): string[] => {
      if (error.code === "ENOENT") return [];
      throw error;
    });
    let hasData = false;
    for (const name of names) {
      const records = state.tables.get(name);
      if (records !== undefined) await this.readTable(name, records);
      const isGlobal = name === GLOBAL_FILE && descriptor.hasGlobal;
      if (isGlobal) state.global = (await this.readRecord(join(directory, name))) ?? null;
      hasData ||= isGlobal || records !== undefined;
    }
    return { state, isWhole: hasData && !names.includes(CARRY_OVER_MARK) };
  }

  private async readTable(table: string, records: Map<string, JsonValue>): Promise<void> {
    for (const file of await readdir(join(this.directory, table))) {
      const key = file.replace(/\.json$/, "");
      if (key === file || !SAFE_KEY_RE.test(key)) continue;
      const record = await this.readRecord(join(this.directory, table, file));
      if (record !== undefined) records.set(key, record);
    }
  }

  /** Nothing for a file that isn't a record of this unit, or not one that this version can read. */
  private async readRecord(path: string): Promise<JsonValue | undefined> {
    try {
      const file: unknown = JSON.parse((await readText(path)) ?? "null");
      return isPlainRecord(file) && isReadable(file.version, this.descriptor) ? (file.record as JsonValue) : undefined;
    } catch (error) {
      if (error instanceof SyntaxError) return undefined;
      throw error;
    }
  }

  /** The unit as it was kept before its records had files of their own. */
  private async readSingleFile(): Promise<UnitState | undefined> {
    const text = await readText(`${this.directory}.json`);
    const unit = text === undefined ? undefined : parseUnit(text, this.descriptor);
    return unit === undefined || "problem" in unit ? undefined : unit;
  }

  /** Gives the records files of their own. The mark tells the next opening to go on if this one breaks off. */
  private async carryOver(single: UnitState, state: UnitState): Promise<void> {
    const mark = join(this.directory, CARRY_OVER_MARK);
    await writeFileAtomic(mark, "", PRIVATE);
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
    if (change.kind === "delete") {
      await rm(path, { force: true });
      await syncDirectory(join(this.directory, change.table));
      return;
    }
    const record = change.kind === "global" ? change.value : change.record;
    await writeFileAtomic(path, `${JSON.stringify({ version: this.descriptor.version, record })}\n`, PRIVATE);
  }
}
