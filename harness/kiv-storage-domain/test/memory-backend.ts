/*
 * Stands in for a real storage backend in tests, holding each unit's records in maps. A unit
 * outlives its closing, so a later opening under the same name finds the same records.
 * Descriptors, writes and closings are recorded for tests to check, and a hook set on the backend
 * runs inside the next write of whichever of its units writes first.
 */
import type { StorageBackend, StorageUnit, UnitChange, UnitDescriptor } from "@quorvane-ai/kiv-storage";
import type { JsonValue } from "@quorvane-ai/kiv-util-values";

/** Keeps units between two openings, as a medium does. Its next write can be held back or made to fail. */
export class MemoryBackend implements StorageBackend {
  readonly descriptors: UnitDescriptor[] = [];
  readonly media = new Map<string, MemoryUnit>();
  log: string[] = [];
  /** Runs before the next write lands. */
  beforeWrite: (() => unknown) | undefined;

  open(descriptor: UnitDescriptor): Promise<StorageUnit> {
    this.descriptors.push(descriptor);
    // A known name gets its old unit back, so the tables of the first descriptor stay in force.
    const unit = this.media.get(descriptor.name) ?? new MemoryUnit(descriptor, this);
    this.media.set(descriptor.name, unit);
    return Promise.resolve(unit);
  }

  close(): Promise<void> {
    this.log.push("backend closed");
    return Promise.resolve();
  }
}

class MemoryUnit implements StorageUnit {
  global: JsonValue | null = null;
  readonly tables: Map<string, Map<string, JsonValue>>;
  private readonly name: string;
  private readonly backend: MemoryBackend;

  constructor(descriptor: UnitDescriptor, backend: MemoryBackend) {
    this.name = descriptor.name;
    this.tables = new Map(descriptor.tables.map((table) => [table, new Map()]));
    this.backend = backend;
  }

  records(table: string): Map<string, JsonValue> {
    const records = this.tables.get(table);
    if (records === undefined) throw new Error(`no table ${table}`);
    return records;
  }

  async write(changes: readonly UnitChange[]): Promise<void> {
    const { beforeWrite } = this.backend;
    // Cleared before it runs, so that one hook meets one write, even when it fails.
    this.backend.beforeWrite = undefined;
    // A hook that throws ends the write here, with nothing logged and no record changed.
    await beforeWrite?.();
    this.backend.log.push(`${this.name}: ${changes.map((change) => change.kind).join(" ")}`);
    for (const change of changes) {
      if (change.kind === "global") this.global = change.value;
      else if (change.kind === "put") this.records(change.table).set(change.key, change.record);
      else this.records(change.table).delete(change.key);
    }
  }

  close(): Promise<void> {
    this.backend.log.push(`${this.name} closed`);
    return Promise.resolve();
  }
}
