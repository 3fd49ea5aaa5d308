/*
 * Keeps people's notifications in a SQLite file, one row for each person and key. The key and the
 * times stand in plain columns, so queries can filter and sort by them, while the wording is
 * sealed into the json column. Writes go through `sealed` and reads of whole rows through
 * `viewOf`, which must name the same table, person, key and column to open what was sealed.
 */
import type { BellPage, BellQuery, NotificationView } from "@plenvaro/api/routes/notifications";
import type { Clock, Migration, Store } from "@plenvaro/core";
import type { Notification } from "./notification.ts";

export const NOTIFICATIONS_FILE = "notifications.sqlite";

export const NOTIFICATIONS_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE notifications (
        place INTEGER PRIMARY KEY AUTOINCREMENT,
        person_id TEXT NOT NULL,
        key TEXT NOT NULL,
        created_at TEXT NOT NULL,
        read_at TEXT,
        json TEXT NOT NULL,
        UNIQUE (person_id, key)
      );
      CREATE INDEX notifications_by_person ON notifications (person_id, place);
      CREATE INDEX notifications_unread ON notifications (person_id, key) WHERE read_at IS NULL;

      CREATE TABLE reminded_cards (card_id TEXT PRIMARY KEY);
    `,
  },
];

interface Row {
  place: number;
  person_id: string;
  key: string;
  created_at: string;
  read_at: string | null;
  json: string;
}

type Wording = Pick<Notification, "category" | "text" | "href" | "urgent">;

const PAGE_SIZE = 50;

/** The notifications of one brand's people. */
export class NotificationStore {
  private readonly file: Store;
  private readonly clock: Clock;

  constructor(file: Store, clock: Clock) {
    this.file = file;
    this.clock = clock;
  }

  /** It stands first and is unread, also where it replaces one. */
  send(notification: Notification): void {
    // The UNIQUE pair makes REPLACE delete the older row, and the new one takes a higher `place`
    // from AUTOINCREMENT. `read_at` isn't listed, so it starts as NULL, which is what unread means
    // here.
    this.file
      .prepare("INSERT OR REPLACE INTO notifications (person_id, key, created_at, json) VALUES (?, ?, ?, ?)")
      .run(notification.person_id, notification.key, this.clock.now(), this.sealed(notification));
  }

  /** It keeps its place, and stays read if it was. */
  reword(notification: Notification): void {
    // Only the json changes. Where no row has this person and key, nothing is written.
    this.file
      .prepare("UPDATE notifications SET json = ? WHERE person_id = ? AND key = ?")
      .run(this.sealed(notification), notification.person_id, notification.key);
  }

  find(person_id: string, key: string): NotificationView | undefined {
    const find = this.file.prepare<Row>("SELECT * FROM notifications WHERE person_id = ? AND key = ?");
    const row = find.get(person_id, key);
    return row && this.viewOf(row);
  }

  /** The newest first. */
  page(person_id: string, { before = Number.MAX_SAFE_INTEGER, limit = PAGE_SIZE }: BellQuery): BellPage {
    // One row more than asked for tells whether another page follows, without a second count.
    const rows = this.file
      .prepare<Row>("SELECT * FROM notifications WHERE person_id = ? AND place < ? ORDER BY place DESC LIMIT ?")
      .all(person_id, before, limit + 1);
    // With a limit of 50 and 51 rows found, the cursor is the place of the 50th, and the next page
    // starts below it. It comes from the rows and not the views, so a row that `viewOf` drops
    // shortens the page but doesn't end the list.
    const last = rows.length > limit ? rows[limit - 1] : undefined;
    return {
      items: rows.slice(0, limit).flatMap((row) => this.viewOf(row) ?? []),
      unread: this.countUnread(person_id),
      ...(last && { next_cursor: String(last.place) }),
    };
  }

  countUnread(person_id: string): number {
    const count = "SELECT count(*) AS unread FROM notifications WHERE person_id = ? AND read_at IS NULL";
    return this.file.prepare<{ unread: number }>(count).get(person_id)?.unread ?? 0;
  }

  unreadKeys(person_id: string, prefix = ""): string[] {
    // `instr` at 1 compares the prefix literally. With LIKE, a "%" or "_" in it would match other
    // keys.
    const unread = "SELECT key FROM notifications WHERE person_id = ? AND read_at IS NULL AND instr(key, ?) = 1";
    const rows = this.file.prepare<Pick<Row, "key">>(unread).all(person_id, prefix);
    return rows.map(({ key }) => key);
  }

  markRead(person_id: string, keys: readonly string[]): void {
    if (keys.length === 0) return;
    // The keys travel as one JSON parameter, so the statement is the same for any number of them.
    // Rows already read are left out and keep the time of their first reading.
    this.file
      .prepare(
        `UPDATE notifications SET read_at = ?
         WHERE person_id = ? AND read_at IS NULL AND key IN (SELECT value FROM json_each(?))`,
      )
      .run(this.clock.now(), person_id, JSON.stringify(keys));
  }

  private sealed({ person_id, key, category, text, href, urgent }: Notification): string {
    const wording: Wording = { category, text, href, urgent };
    return this.file.sealer.enc("notifications", [person_id, key], "json", wording);
  }

  private viewOf({ person_id, key, created_at, read_at, json }: Row): NotificationView | undefined {
    // Without a wording the row counts as absent: `find` gives undefined, and `syncAlerts` then
    // sends the alert anew.
    const wording = this.file.sealer.dec("notifications", [person_id, key], "json", json) as Wording | undefined;
    return wording && { key, ...wording, created_at, ...(read_at !== null && { read_at }) };
  }
}
