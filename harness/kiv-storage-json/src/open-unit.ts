import type { StorageUnit, UnitChange } from "@quorvane-ai/kiv-storage";
import { withFileLock } from "@quorvane-ai/kiv-util-fs";
import type { JsonValue } from "@quorvane-ai/kiv-util-values";
import type { UnitState } from "./unit-state.ts";

/** How the files of a unit are read and written. */
export interface UnitFiles {
  load(): Promise<UnitState>;
  /** Makes the changes durable, and returns the state that the unit has with them. */
  store(state: UnitState, changes: readonly UnitChange[]): Promise<UnitState>;
}

export class OpenUnit implements StorageUnit {
  private readonly files: UnitFiles;
  private readonly path: string;
  private readonly closed: (unit: OpenUnit) => void;
  private state: UnitState;
  private lastWrite: Promise<unknown> = Promise.resolve();

  constructor(files: UnitFiles, path: string, state: UnitState, closed: (unit: OpenUnit) => void) {
    this.files = files;
    this.path = path;
    this.state = state;
    this.closed = closed;
  }

  get global(): JsonValue | null {
    return this.state.global;
  }

  records(table: string): ReadonlyMap<string, JsonValue> {
    const records = this.state.tables.get(table);
    if (records === undefined) throw new Error(`the unit has no table "${table}"`);
    return records;
  }

  async write(changes: readonly UnitChange[]): Promise<void> {
    // Fails for a table that the unit doesn't have: its records would be kept nowhere, or anywhere.
    for (const change of changes) if (change.kind !== "global") this.records(change.table);
    const writing = this.files.store(this.state, changes).then((state) => {
      this.state = state;
    });
    this.lastWrite = writing.catch(() => undefined);
    return writing;
  }

  async reload(): Promise<void> {
    this.state = await this.files.load();
  }

  exclusively<Result>(work: () => Promise<Result>): Promise<Result> {
    // Not the lock of the files themselves, which the work's own writes take.
    return withFileLock(`${this.path}.exclusive`, work);
  }

  async close(): Promise<void> {
    await this.lastWrite;
    this.closed(this);
  }
}
