/*
 * Runs the key work of SubjectKeys on a driver that has to be awaited, and seals or opens bytes
 * with the keys found. Lookups and first-time creation go straight to the driver. Work that
 * empties or wraps keys runs in a transaction, followed by a rewrite of the table if rows are
 * still marked.
 */
import { migrate, openBytes, sealBytes, type SqlDriver } from "@plenvaro/core";
import { dropOldSqlitePages, hasTraces, writePostgresTableAnew, writeSqliteTableAnew } from "./key-traces.ts";
import { runWaiting, type SqlWork } from "./sql-work.ts";
import { KEYRING_MIGRATIONS, SubjectKeys, type KeyringOptions, type Tombstone } from "./subject-keys.ts";

/** The keys of the data subjects, behind any driver. */
export class SqlSubjectKeyring {
  private readonly driver: SqlDriver;
  private readonly keys: SubjectKeys;

  static async open(driver: SqlDriver, options: KeyringOptions): Promise<SqlSubjectKeyring> {
    await migrate(driver, KEYRING_MIGRATIONS, options.clock.now());
    const keyring = new SqlSubjectKeyring(driver, new SubjectKeys(options));
    // Needs the migrated table. Even without a root key, when nothing gets wrapped, this makes up
    // for a clean-up that an earlier run left undone.
    await keyring.change(keyring.keys.wrapPlainKeys());
    return keyring;
  }

  private constructor(driver: SqlDriver, keys: SubjectKeys) {
    this.driver = driver;
    this.keys = keys;
  }

  async seal(subject: string, bytes: Uint8Array): Promise<Buffer> {
    return sealBytes(await this.findOrCreate(subject), subject, bytes);
  }

  async open(subject: string, sealed: Uint8Array): Promise<Buffer | undefined> {
    const key = await this.find(subject);
    return key && openBytes(key, subject, sealed);
  }

  find(subject: string): Promise<Buffer | undefined> {
    return runWaiting(this.driver, this.keys.find(subject));
  }

  /**
   * Needs no transaction: of two callers at once, one insert wins and both read that key back. For
   * a destroyed subject it throws.
   */
  findOrCreate(subject: string): Promise<Buffer> {
    return runWaiting(this.driver, this.keys.findOrCreate(subject));
  }

  destroy(subject: string): Promise<string | undefined> {
    return this.change(this.keys.destroy(subject));
  }

  replay(events: readonly Tombstone[]): Promise<boolean[]> {
    return this.change(this.keys.replay(events));
  }

  tombstones(): Promise<Tombstone[]> {
    return runWaiting(this.driver, this.keys.tombstones());
  }

  private async change<T>(work: SqlWork<T>): Promise<T> {
    const { result, leftTraces } = await this.driver.transaction(async (executor) => ({
      result: await runWaiting(executor, work),
      // Asked before the commit: after it, the end of somebody else's clean-up could take the mark away.
      leftTraces: await runWaiting(executor, hasTraces()),
    }));
    if (leftTraces) await this.clearTraces();
    return result;
  }

  private async clearTraces(): Promise<void> {
    const { driver } = this;
    try {
      // VACUUM FULL can't run inside a transaction. The await keeps a failure within this try;
      // otherwise `change` would reject although its work is committed.
      if (driver.dialect === "postgres") return await runWaiting(driver, writePostgresTableAnew());
      // All or nothing, so that a failure can't leave the table renamed. The checkpoint has to
      // wait for the commit.
      await driver.transaction((executor) => runWaiting(executor, writeSqliteTableAnew()));
      await runWaiting(driver, dropOldSqlitePages());
    } catch {
      // The disk is full, or somebody else is writing. No key is in use any more, and the next change tries again.
    }
  }
}
