/*
 * Opens units as JSON files under a root directory and keeps track of those still open, so that
 * closing the backend can close them too. The descriptor's layout decides how a unit is kept, and
 * the opened unit works on the state loaded from its files.
 */
import { join, resolve } from "node:path";
import {
  type StorageBackend,
  StorageError,
  type StorageUnit,
  UNIT_NAME_RE,
  type UnitDescriptor,
} from "@quorvane-ai/kiv-storage";
import { OpenUnit } from "./open-unit.ts";
import { RecordFiles } from "./record-files.ts";
import { singleFile } from "./single-file.ts";

/** Keeps units as JSON files below one directory. What is written has reached the disk, whole or not at all. */
export class JsonStorageBackend implements StorageBackend {
  private readonly root: string;
  private readonly units = new Set<StorageUnit>();

  constructor(root: string) {
    // Made absolute once, so a later change of the working directory doesn't move the units.
    this.root = resolve(root);
  }

  async open(descriptor: UnitDescriptor): Promise<StorageUnit> {
    validateDescriptor(descriptor);
    const path = join(this.root, descriptor.name);
    const files =
      descriptor.layout === "per-record" ? new RecordFiles(descriptor, path) : singleFile(descriptor, `${path}.json`);
    // Loading comes first, so a unit whose files can't be loaded is never tracked.
    const unit = new OpenUnit(files, path, await files.load(), (closed) => this.units.delete(closed));
    this.units.add(unit);
    return unit;
  }

  async close(): Promise<void> {
    await Promise.all([...this.units].map((unit) => unit.close()));
  }
}

/** Names become file names. */
function validateDescriptor({ name, tables }: UnitDescriptor): void {
  if (!UNIT_NAME_RE.test(name)) throw new StorageError("malformed-medium", `invalid unit name '${name}'`);
  const invalid = tables.find((table) => !UNIT_NAME_RE.test(table));
  if (invalid !== undefined) {
    throw new StorageError("malformed-medium", `invalid table name '${invalid}' in unit '${name}'`);
  }
}
