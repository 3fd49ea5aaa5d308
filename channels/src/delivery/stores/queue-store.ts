/*
 * Keeps inbound events in SQLite from their arrival until they are handed over or set aside as
 * dead letters. A pump claims due items under a time-limited lease, renews it while it works, and
 * removes the item at the end. The event is sealed on every write and unsealed on every read,
 * while the columns that the queries sort and filter by stay in plain form. The retry state of a
 * dead letter has a table of its own, so it can outlive the letter's row.
 */
import { openStore, type Store } from "@plenvaro/core";
import { CHANNELS_FILE, CHANNELS_MIGRATIONS } from "../../migrations.ts";
import type { DeadLetter, DeadLetterRetry } from "../inbound/dead-letters.ts";
import type { InboundEvent } from "../inbound/inbound-event.ts";
import { ALL_ROWS, type Cells, upsertInto, withoutNulls } from "./cells.ts";

export interface QueueItem {
  id: string;
  lane: string;
  workspace_id: string;
  role_id?: string;
  /** Hand-overs that failed. */
  attempts: number;
  /**
   * Claimable from this time on; the claim order follows it too.
   */
  next_at_ms: number;
  last_error?: string;
  /** Set while a pump holds it. */
  lease_until_ms?: number | undefined;
  event: InboundEvent;
}

export type QueueStore = SqliteQueueStore;

type StoredLetter = Omit<DeadLetter, "retry">;
/**
 * A row as it lies in the table: the event is still sealed text, and absent members are NULL.
 */
type Sealed<Item> = Cells<Omit<Item, "event">> & { id: string; event: string };

/**
 * The columns that both tables share. `id` must stay first, because `upsertInto` takes the first
 * column as the conflict key.
 */
const PLACE = ["id", "lane", "workspace_id", "role_id", "attempts", "last_error"] as const;
const ITEM_COLUMNS = [...PLACE, "next_at_ms", "lease_until_ms"] as const;
const LETTER_COLUMNS = [...PLACE, "reason", "at_ms"] as const;
/**
 * `event` comes last here and in PUT_LETTER, since `put` and `putDead` bind the sealed text after
 * the mapped columns.
 */
const PUT_ITEM = upsertInto("queue", [...ITEM_COLUMNS, "event"]);
const PUT_LETTER = upsertInto("dead_letters", [...LETTER_COLUMNS, "event"]);
const PUT_RETRY = upsertInto("dead_letter_retries", ["id", "rounds", "last_at_ms", "release", "gave_up", "notified"]);

/** Events that wait for their hand-over, and those that failed it. An event that the key doesn't open is left out. */
export class SqliteQueueStore {
  private readonly store: Store;

  constructor(store: Store) {
    this.store = store;
  }

  /** It covers every store of the same file. */
  transaction<T>(fn: () => T): T {
    return this.store.transaction(fn);
  }

  /**
   * An item that is put again under its id replaces each column, so one without `lease_until_ms`
   * also gives up its lease.
   */
  put(item: QueueItem): void {
    const event = this.store.sealer.enc("queue", item.id, "event", item.event);
    this.store.prepare(PUT_ITEM).run(...ITEM_COLUMNS.map((column) => item[column] ?? null), event);
  }

  /** Leases the due items, so that two pumps never get the same one. */
  claim(now_ms: number, lease_ms: number, limit = ALL_ROWS): QueueItem[] {
    const lease_until_ms = now_ms + lease_ms;
    // Selecting and marking share a transaction; apart, a second pump could read the same rows
    // before their lease is written. A lease ends at its exact time: claimed at 1000 for 500 ms,
    // an item can be claimed again at 1500.
    const rows = this.transaction(() => {
      const due = this.store
        .prepare<Sealed<QueueItem>>(
          `SELECT * FROM queue WHERE next_at_ms <= ? AND (lease_until_ms IS NULL OR lease_until_ms <= ?)
           ORDER BY next_at_ms, rowid LIMIT ?`,
        )
        .all(now_ms, now_ms, limit);
      const lease = this.store.prepare("UPDATE queue SET lease_until_ms = ? WHERE id = ?");
      for (const { id } of due) lease.run(lease_until_ms, id);
      return due;
    });
    // The rows were read before the update, so the new lease end is laid over the old one. `renew`
    // compares against it. A row that doesn't open drops out here, so fewer items than `limit` can
    // come back.
    return rows.flatMap((row) => this.opened<QueueItem>("queue", { ...row, lease_until_ms }));
  }

  /** Moves the end of the lease. False when the item is gone, or when another pump has claimed it since. */
  renew({ id, lease_until_ms }: QueueItem, until_ms: number): boolean {
    // The stored lease end acts as the claim's token. `IS` also matches NULL with NULL, where `=`
    // would not. The item itself isn't changed, so the holder must carry `until_ms` as its
    // `lease_until_ms` into the next renewal.
    const renew = this.store.prepare("UPDATE queue SET lease_until_ms = ? WHERE id = ? AND lease_until_ms IS ?");
    return renew.run(until_ms, id, lease_until_ms ?? null).changes > 0;
  }

  remove(id: string): void {
    this.store.prepare("DELETE FROM queue WHERE id = ?").run(id);
  }

  putDead(letter: StoredLetter): void {
    // Sealed under the name of this table, which is also the name that `letters` passes on for
    // opening.
    const event = this.store.sealer.enc("dead_letters", letter.id, "event", letter.event);
    this.store.prepare(PUT_LETTER).run(...LETTER_COLUMNS.map((column) => letter[column] ?? null), event);
  }

  /** Its retry state stays. */
  removeDead(id: string): void {
    this.store.prepare("DELETE FROM dead_letters WHERE id = ?").run(id);
  }

  /** Oldest first. */
  deadLetters(workspace_id: string): DeadLetter[] {
    return this.letters("workspace_id = ?", workspace_id);
  }

  /** Without those that were given up and reported, which a sweep would otherwise unseal at every poll. */
  unreportedDeadLetters(workspace_id: string): DeadLetter[] {
    const condition = "workspace_id = ? AND id NOT IN (SELECT id FROM dead_letter_retries WHERE notified = 1)";
    return this.letters(condition, workspace_id);
  }

  deadLetterRetry(id: string): DeadLetterRetry | undefined {
    const row = this.store
      .prepare<{ rounds: number; last_at_ms: number; release: string | null; gave_up: number; notified: number }>(
        "SELECT rounds, last_at_ms, release, gave_up, notified FROM dead_letter_retries WHERE id = ?",
      )
      .get(id);
    if (!row) return undefined;
    // A flag that isn't 1 becomes null and is then dropped, so the result has `gave_up: true` or
    // no such member, never false.
    return withoutNulls<DeadLetterRetry>({
      ...row,
      gave_up: row.gave_up === 1 || null,
      notified: row.notified === 1 || null,
    });
  }

  /** No state deletes it. */
  setDeadLetterRetry(id: string, state?: DeadLetterRetry): void {
    if (!state) {
      this.store.prepare("DELETE FROM dead_letter_retries WHERE id = ?").run(id);
      return;
    }
    // The upsert overwrites the whole row, so a flag missing from `state` is stored as false and
    // clears an earlier true.
    const { rounds, last_at_ms, release = null, gave_up = false, notified = false } = state;
    this.store.prepare(PUT_RETRY).run(id, rounds, last_at_ms, release, gave_up, notified);
  }

  /** Erases the waiting and the dead events that match, and gives their number. */
  eraseEvents(matches: (event: InboundEvent) => boolean): number {
    return this.transaction(() => {
      const rows = (table: string) => this.store.prepare<Sealed<QueueItem>>(`SELECT id, event FROM ${table}`).all();
      // Matching needs the event in the clear, so each row of the table is unsealed; the cost
      // grows with the table, not with the hits.
      const hits = (table: string) =>
        rows(table)
          .flatMap((row) => this.opened<QueueItem>(table, row))
          .filter(({ event }) => matches(event));
      const [items, letters] = [hits("queue"), hits("dead_letters")];
      for (const { id } of items) this.remove(id);
      // Unlike a plain `removeDead`, an erasure takes the retry state along.
      for (const { id } of letters) {
        this.removeDead(id);
        this.setDeadLetterRetry(id);
      }
      return items.length + letters.length;
    });
  }

  /**
   * `condition` becomes part of the SQL text, so it must be a fixed string with one placeholder,
   * for the workspace.
   */
  private letters(condition: string, workspace_id: string): DeadLetter[] {
    return this.store
      .prepare<Sealed<StoredLetter>>(`SELECT * FROM dead_letters WHERE ${condition} ORDER BY at_ms, rowid`)
      .all(workspace_id)
      .flatMap((row) => this.opened<StoredLetter>("dead_letters", row));
  }

  /**
   * A list of one or none, so that `flatMap` drops what the key doesn't open. NULL columns vanish
   * from the item, which leaves its optional members absent.
   */
  private opened<Item>(table: string, row: Sealed<Item>): Item[] {
    const event = this.store.sealer.dec(table, row.id, "event", row.event);
    return event === undefined ? [] : [withoutNulls<Record<string, unknown>>({ ...row, event }) as Item];
  }
}

export class MemoryQueueStore extends SqliteQueueStore {
  constructor() {
    super(openStore(CHANNELS_FILE, CHANNELS_MIGRATIONS));
  }
}
