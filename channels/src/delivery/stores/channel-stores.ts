/*
 * Opens one SQLite store and builds the queue, dedupe, outbox, mailbox and intake stores on that
 * single connection. Because they share it, one transaction can span several of them, which the
 * erasure uses to clear the queue and the dedupe entries together. Rekeying and closing go to the
 * shared store, so they affect the whole group at once.
 */
import { type AtRestState, openStore, Store, type StoreOptions } from "@plenvaro/core";
import { CHANNELS_FILE, CHANNELS_MIGRATIONS } from "../../migrations.ts";
import type { InboundEvent } from "../inbound/inbound-event.ts";
import { SqliteOutboxStore } from "../outbox/outbox-store.ts";
import { SqliteDedupeStore, SqliteSupportIntakeLedger } from "./dedupe-store.ts";
import { SqliteMailboxStateStore } from "./mailbox-state.ts";
import { SqliteQueueStore } from "./queue-store.ts";

/** A brand's delivery state, in one file. */
export interface ChannelStores {
  queue: SqliteQueueStore;
  dedupe: SqliteDedupeStore;
  outbox: SqliteOutboxStore;
  mailbox: SqliteMailboxStateStore;
  intake: SqliteSupportIntakeLedger;
  atRest: AtRestState;
  /** Erases the stored events that match, and gives their number. */
  eraseEvents(matches: (event: InboundEvent) => boolean): number;
  eraseSender(external_id: string): number;
  rekey(newKey: Uint8Array): number;
  close(): void;
}

export function createSqliteChannelStores(source: Store | StoreOptions = {}): ChannelStores {
  // A claim that a power cut took back would let its message leave twice.
  const store =
    source instanceof Store ? source : openStore(CHANNELS_FILE, CHANNELS_MIGRATIONS, { fullSync: true, ...source });
  // SQLite then overwrites deleted content with zeros, so an erased event doesn't linger in free
  // pages.
  store.exec("PRAGMA secure_delete = ON");
  const queue = new SqliteQueueStore(store);
  const dedupe = new SqliteDedupeStore(store);
  // The sum counts stored copies, not distinct events: one that waits in the queue and also has a
  // dedupe entry adds 2.
  const eraseEvents: ChannelStores["eraseEvents"] = (matches) =>
    store.transaction(() => queue.eraseEvents(matches) + dedupe.eraseEvents(matches));
  return {
    queue,
    dedupe,
    outbox: new SqliteOutboxStore(store),
    mailbox: new SqliteMailboxStateStore(store),
    intake: new SqliteSupportIntakeLedger(store),
    atRest: store.atRest,
    eraseEvents,
    eraseSender(external_id) {
      const sender = external_id.trim().toLowerCase();
      return eraseEvents(({ actor }) => actor.external_id.toLowerCase() === sender);
    },
    rekey: (newKey) => store.rekey(newKey),
    close: () => store.close(),
  };
}
