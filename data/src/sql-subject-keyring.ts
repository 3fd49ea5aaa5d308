import { migrate, openBytes, sealBytes, type SqlDriver } from "@plenvaro/core";
import { runWaiting, type SqlWork } from "./sql-work.ts";
import { KEYRING_MIGRATIONS, SubjectKeys, type KeyringOptions, type Tombstone } from "./subject-keys.ts";

/** The keys of the data subjects, in PostgreSQL. */
export class SqlSubjectKeyring {
  private readonly driver: SqlDriver;
  private readonly keys: SubjectKeys;

  static async open(driver: SqlDriver, options: KeyringOptions): Promise<SqlSubjectKeyring> {
    await migrate(driver, KEYRING_MIGRATIONS, options.clock.now());
    const keyring = new SqlSubjectKeyring(driver, new SubjectKeys(options));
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
    const result = await this.driver.transaction((executor) => runWaiting(executor, work));
    if (await runWaiting(this.driver, this.keys.hasTraces())) {
      // Old versions of a row stay in the table's file until it is written anew.
      await this.driver.exec("VACUUM FULL _subject_keys");
      await runWaiting(this.driver, this.keys.forgetTraces());
    }
    return result;
  }
}
