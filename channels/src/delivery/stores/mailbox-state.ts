import { openStore, type Store } from "@plenvaro/core";
import { CHANNELS_FILE, CHANNELS_MIGRATIONS } from "../../migrations.ts";

export interface MailboxCursor {
  folder: string;
  /** As seen in the last round; 0 when it couldn't be read. */
  uid_validity: number;
  /** The highest UID that has been dealt with. */
  last_uid: number;
}

export interface FolderFault {
  folder: string;
  failed_uid: number;
  /** Failures of that UID in a row. */
  fail_count: number;
  last_error: string;
  last_failed_at: string;
  /** Set aside for good, in that order. */
  skipped_uids: number[];
}

export type MailboxStateStore = SqliteMailboxStateStore;

/** How far each folder has been read, what fails in it, and who is reading. `account` is an opaque key. */
export class SqliteMailboxStateStore {
  private readonly store: Store;

  constructor(store: Store) {
    this.store = store;
  }

  cursor(account: string, folder: string): MailboxCursor | undefined {
    return this.read("mailbox_cursors", account, folder) as MailboxCursor | undefined;
  }

  setCursor(account: string, cursor: MailboxCursor): void {
    this.write("mailbox_cursors", account, cursor);
  }

  /** For a folder that was rebuilt: its old UIDs name other mail now, so its fault goes with the old cursor. */
  resetCursor(account: string, cursor: MailboxCursor): void {
    this.store.transaction(() => {
      this.setCursor(account, cursor);
      this.clearFault(account, cursor.folder);
    });
  }

  fault(account: string, folder: string): FolderFault | undefined {
    return this.read("mailbox_faults", account, folder) as FolderFault | undefined;
  }

  setFault(account: string, fault: FolderFault): void {
    this.write("mailbox_faults", account, fault);
  }

  clearFault(account: string, folder: string): void {
    this.store.prepare("DELETE FROM mailbox_faults WHERE account = ? AND folder = ?").run(account, folder);
  }

  faults(account: string): FolderFault[] {
    return this.store
      .prepare<{ json: string }>("SELECT json FROM mailbox_faults WHERE account = ? ORDER BY rowid")
      .all(account)
      .map(({ json }) => JSON.parse(json) as FolderFault);
  }

  /** The holder's own claim extends the lease. It doesn't keep two rounds of one owner apart. */
  claimScanLease(account: string, owner: string, now_ms: number, ttl_ms: number): boolean {
    const claim = this.store.prepare(
      `INSERT INTO mailbox_leases (account, owner, expires_at_ms) VALUES (?, ?, ?)
       ON CONFLICT (account) DO UPDATE SET owner = excluded.owner, expires_at_ms = excluded.expires_at_ms
       WHERE owner = excluded.owner OR expires_at_ms <= ?`,
    );
    return this.store.unsynced(() => claim.run(account, owner, now_ms + ttl_ms, now_ms).changes > 0);
  }

  releaseScanLease(account: string, owner: string): void {
    const release = this.store.prepare("DELETE FROM mailbox_leases WHERE account = ? AND owner = ?");
    this.store.unsynced(() => release.run(account, owner));
  }

  /** For a mailbox that is removed: connected again, it is read from the start. */
  forget(account: string): void {
    this.store.transaction(() => {
      this.store.prepare("DELETE FROM mailbox_cursors WHERE account = ?").run(account);
      this.store.prepare("DELETE FROM mailbox_faults WHERE account = ?").run(account);
    });
  }

  private read(table: FolderTable, account: string, folder: string): unknown {
    const row = this.store
      .prepare<{ json: string }>(`SELECT json FROM ${table} WHERE account = ? AND folder = ?`)
      .get(account, folder);
    return row && JSON.parse(row.json);
  }

  private write(table: FolderTable, account: string, row: MailboxCursor | FolderFault): void {
    this.store
      .prepare(
        `INSERT INTO ${table} (account, folder, json) VALUES (?, ?, ?)
         ON CONFLICT (account, folder) DO UPDATE SET json = excluded.json`,
      )
      .run(account, row.folder, JSON.stringify(row));
  }
}

type FolderTable = "mailbox_cursors" | "mailbox_faults";

export class MemoryMailboxStateStore extends SqliteMailboxStateStore {
  constructor() {
    super(openStore(CHANNELS_FILE, CHANNELS_MIGRATIONS));
  }
}
