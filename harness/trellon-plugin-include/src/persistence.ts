import type { Logger } from "@quorvane-ai/trellon";
import type { EntryRow } from "@quorvane-ai/trellon-plugin-loader";
import type { ConfigFile } from "./config-file.ts";
import { applyJournal, flatten, type Journal, type JournalRecord, type Place, record, remainder } from "./journal.ts";
import { fileOwnership } from "./ownership.ts";
import type { EntryPatch } from "./patches.ts";
import { reconcile } from "./reconcile.ts";
import { StaleWriteError } from "./replace-file.ts";

export interface PersistenceHost {
  readonly logger: Logger;
  /** The patches in force. */
  patches(): EntryPatch[];
  /** Ids that rows of the file must not get. */
  readonly takenIds: () => string[];
  /** Called when the file holds something new. */
  onRead(): void;
}

/**
 * Keeps a config file and the changes that are made to the live entries in step. There is at most one read or write at a
 * time; requests made meanwhile are taken up after it.
 */
export class Persistence {
  readonly file: ConfigFile;
  private readonly host: PersistenceHost;
  /** Changes that the file doesn't hold yet, and those of them that are being written. */
  private journal: Journal = new Map();
  private writing: Journal = new Map();
  private readNeeded = false;
  private writeNeeded = false;
  private failure: unknown;
  /** The work in progress, if any. */
  draining: Promise<void> | undefined;

  constructor(file: ConfigFile, host: PersistenceHost) {
    this.file = file;
    this.host = host;
  }

  get unsaved(): number {
    return this.journal.size;
  }

  /** The ids of the entries whose changes the file doesn't hold. */
  journaled(): string[] {
    return [...this.writing.keys(), ...this.journal.keys()];
  }

  record(id: string, change: JournalRecord): void {
    record(this.journal, id, change);
    this.requestWrite();
  }

  requestRead(): void {
    this.readNeeded = true;
    this.draining ??= this.drain();
  }

  requestWrite(): void {
    this.writeNeeded = true;
    this.draining ??= this.drain();
  }

  /** The rows with all changes that the file doesn't hold. */
  applyTo(rows: EntryRow[]): EntryRow[] {
    const { warn } = this.host.logger;
    const composed = applyJournal(applyJournal(rows, this.writing, undefined, warn), this.journal, undefined, warn);
    this.forgetMissingGroups(flatten(composed));
    return composed;
  }

  /** What was put into a group that is gone went with it, and what was moved there stays where it is. */
  private forgetMissingGroups(places: Map<string, Place>): void {
    for (const [id, change] of this.journal) {
      if (change.kind === "remove") continue;
      const { parent, ...staying } = change;
      if (!places.has(id)) this.journal.delete(id);
      else if (parent != null && !places.has(parent)) this.journal.set(id, staying);
    }
  }

  /** Lets new patches win over changes that were made to what they decide. */
  yieldToPatches(before: EntryRow[], after: EntryRow[]): void {
    const owns = fileOwnership(this.file.rows ?? [], this.journal, this.host.patches());
    for (const { id, reason } of reconcile(this.journal, before, after, (...field) => !owns(...field))) {
      this.host.logger.warn("patches of %C: entry %C %s; the patches win", this.file.filename, id, reason);
    }
  }

  /** Fails when there are changes that can't be saved. */
  assertSaved(): void {
    if (this.unsaved === 0) {
      this.failure = undefined;
      return;
    }
    throw this.failure ?? new Error(`config file ${this.file.filename} has ${this.unsaved} unsaved change(s)`);
  }

  private async drain(): Promise<void> {
    try {
      while (this.readNeeded || this.writeNeeded) {
        // What was last read may be outdated: nothing is written over the file before it can be read again.
        if (this.readNeeded && !(await this.attemptRead())) {
          if (this.readNeeded) continue;
          return;
        }
        if (this.writeNeeded) await this.attemptWrite();
      }
    } finally {
      this.draining = undefined;
    }
  }

  private async attemptRead(): Promise<boolean> {
    this.readNeeded = false;
    try {
      await this.read();
      return true;
    } catch (error) {
      this.failure = error;
      this.host.logger.warn(error);
      return false;
    }
  }

  private async attemptWrite(): Promise<void> {
    this.writeNeeded = false;
    try {
      await this.write();
      this.failure = undefined;
    } catch (error) {
      this.failure = error;
      if (error instanceof StaleWriteError) this.readNeeded = this.writeNeeded = true;
      else this.host.logger.error(error);
    }
  }

  private async read(): Promise<void> {
    const { file, host } = this;
    const before = file.rows;
    if (!(await file.read(host.takenIds))) return;
    if (before && file.rows) {
      const owns = fileOwnership(file.rows, this.journal, host.patches());
      for (const { id, reason } of reconcile(this.journal, before, file.rows, owns)) {
        host.logger.error("config conflict in %C: entry %C %s; file wins", file.filename, id, reason);
      }
    }
    host.onRead();
    if (this.journal.size > 0) this.writeNeeded = true;
  }

  private async write(): Promise<void> {
    const { file, host, journal } = this;
    const owns = fileOwnership(file.rows ?? [], journal, host.patches());
    if (![...journal.keys()].some((id) => owns(id))) return;
    // Changes made from here on are recorded apart, since the file won't hold them.
    this.writing = journal;
    this.journal = new Map();
    let unsaved = journal;
    try {
      await file.write(applyJournal(file.rows ?? [], journal, owns, host.logger.warn));
      unsaved = remainder(journal, owns);
    } finally {
      const since = this.journal;
      this.journal = new Map(unsaved);
      this.writing = new Map();
      for (const [id, change] of since) record(this.journal, id, change);
    }
  }
}
