import { migrateSync, openBytes, sealBytes, type SqliteDriver } from "@plenvaro/core";
import { dropOldSqlitePages, hasTraces, writeSqliteTableAnew } from "./key-traces.ts";
import type { SqlSubjectKeyring } from "./sql-subject-keyring.ts";
import { runAtOnce, type SqlWork } from "./sql-work.ts";
import { KEYRING_MIGRATIONS, SubjectKeys, type KeyringOptions, type Tombstone } from "./subject-keys.ts";

export type Keyring = SubjectKeyring | SqlSubjectKeyring;

/** The keys of the data subjects, in SQLite. What was sealed for a subject is unreadable once its key is destroyed. */
export class SubjectKeyring {
  private readonly driver: SqliteDriver;
  private readonly keys: SubjectKeys;

  constructor(driver: SqliteDriver, options: KeyringOptions) {
    migrateSync(driver, KEYRING_MIGRATIONS, options.clock.now());
    this.driver = driver;
    this.keys = new SubjectKeys(options);
    this.change(this.keys.wrapPlainKeys());
  }

  seal(subject: string, bytes: Uint8Array): Buffer {
    return sealBytes(this.findOrCreate(subject), subject, bytes);
  }

  /** Nothing, when the subject's key is gone or the bytes weren't sealed for it. */
  open(subject: string, sealed: Uint8Array): Buffer | undefined {
    const key = this.find(subject);
    return key && openBytes(key, subject, sealed);
  }

  find(subject: string): Buffer | undefined {
    return runAtOnce(this.driver.sync, this.keys.find(subject));
  }

  findOrCreate(subject: string): Buffer {
    return runAtOnce(this.driver.sync, this.keys.findOrCreate(subject));
  }

  /** Gives the time, or nothing when there was no key to destroy. */
  destroy(subject: string): string | undefined {
    return this.change(this.keys.destroy(subject));
  }

  /** Destroys the keys that the events name, and answers for each whether it was new here. */
  replay(events: readonly Tombstone[]): boolean[] {
    return this.change(this.keys.replay(events));
  }

  tombstones(): Tombstone[] {
    return runAtOnce(this.driver.sync, this.keys.tombstones());
  }

  private change<T>(work: SqlWork<T>): T {
    const result = this.driver.transactionSync(() => runAtOnce(this.driver.sync, work));
    this.clearTraces();
    return result;
  }

  private clearTraces(): void {
    const { sync } = this.driver;
    if (!runAtOnce(sync, hasTraces())) return;
    try {
      sync.transaction(() => runAtOnce(sync, writeSqliteTableAnew()));
      runAtOnce(sync, dropOldSqlitePages());
    } catch {
      // The disk is full, or somebody else is writing. No key is in use any more, and the next change tries again.
    }
  }
}
