import type { EventEnvelope } from "@plenvaro/contracts";
import type { Store } from "@plenvaro/core";
import { StandingFileLock } from "@quorvane-ai/kiv-util-fs";

export interface OutboxEvent {
  /** The card, or whatever else the event speaks of: its events are published in order. */
  about: string;
  event: EventEnvelope;
}

interface OutboxRow {
  id: string;
  about: string;
  json: string;
}

const TABLE = "event_outbox";

/** Events that wait to be published. Each is written in one transaction with the records that it speaks of. */
export class EventOutbox {
  private readonly store: Store;
  private readonly insert;
  private readonly select;
  private readonly delete;
  private lock: StandingFileLock | undefined;
  private lastTurn = Promise.resolve();

  constructor(store: Store) {
    this.store = store;
    this.insert = store.prepare(`INSERT INTO ${TABLE} (id, about, json) VALUES (?, ?, ?)`);
    this.select = store.prepare<OutboxRow>(`SELECT * FROM ${TABLE} ORDER BY rowid`);
    this.delete = store.prepare(`DELETE FROM ${TABLE} WHERE id IN (SELECT value FROM json_each(?))`);
  }

  put({ about, event }: OutboxEvent): void {
    this.insert.run(event.id, about, this.store.sealer.enc(TABLE, event.id, "json", event));
  }

  /** In the order in which they were written: those about these things, or all. */
  list(about?: readonly string[]): OutboxEvent[] {
    const rows = this.select.all().filter((row) => !about || about.includes(row.about));
    return rows.flatMap(({ id, about, json }) => {
      const event = this.store.sealer.dec(TABLE, id, "json", json) as EventEnvelope | undefined;
      return event ? [{ about, event }] : [];
    });
  }

  /** If the power fails, they may be published again. */
  remove(ids: readonly string[]): void {
    this.store.unsynced(() => this.delete.run(JSON.stringify(ids)));
  }

  /** Serializes publishing among all that have the file open, in this process and in others. */
  inTurn(publish: () => Promise<void>): Promise<void> {
    const turn = this.lastTurn.then(() => this.locked(publish));
    // The next one has its turn however this one ends.
    this.lastTurn = turn.catch(() => undefined);
    return turn;
  }

  close(): void {
    this.lock?.close();
  }

  private async locked(publish: () => Promise<void>): Promise<void> {
    const path = this.store.database.location();
    if (path === null) return publish();
    this.lock ??= new StandingFileLock(path);
    return this.lock.run(publish);
  }
}
