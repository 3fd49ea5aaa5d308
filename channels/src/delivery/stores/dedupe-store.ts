import { openStore, type Store } from "@plenvaro/core";
import { CHANNELS_FILE, CHANNELS_MIGRATIONS } from "../../migrations.ts";
import type { InboundEvent } from "../inbound/inbound-event.ts";
import { upsertInto } from "./cells.ts";

export interface DedupeEntry {
  at_ms: number;
  /** The event that was taken in under the key. */
  event: InboundEvent;
}

export type DedupeStore = SqliteDedupeStore;

const SET = upsertInto("dedupe", ["key", "at_ms", "event"]);

/** The messages that were seen lately. */
export class SqliteDedupeStore {
  private readonly store: Store;

  constructor(store: Store) {
    this.store = store;
  }

  get size(): number {
    return this.store.prepare<{ size: number }>("SELECT COUNT(*) AS size FROM dedupe").get()?.size ?? 0;
  }

  /** Nothing also when the key doesn't open the event. */
  get(key: string): DedupeEntry | undefined {
    const row = this.store
      .prepare<{ at_ms: number; event: string }>("SELECT at_ms, event FROM dedupe WHERE key = ?")
      .get(key);
    if (!row) return undefined;
    const event = this.store.sealer.dec("dedupe", key, "event", row.event) as InboundEvent | undefined;
    return event && { at_ms: row.at_ms, event };
  }

  set(key: string, { at_ms, event }: DedupeEntry): void {
    this.store.prepare(SET).run(key, at_ms, this.store.sealer.enc("dedupe", key, "event", event));
  }

  prune(before_ms: number): void {
    this.store.prepare("DELETE FROM dedupe WHERE at_ms < ?").run(before_ms);
  }

  /** Erases the entries whose event matches, and gives their number. */
  eraseEvents(matches: (event: InboundEvent) => boolean): number {
    const keys = this.store.prepare<{ key: string }>("SELECT key FROM dedupe").all();
    const hits = keys.filter(({ key }) => {
      const entry = this.get(key);
      return entry !== undefined && matches(entry.event);
    });
    for (const { key } of hits) this.store.prepare("DELETE FROM dedupe WHERE key = ?").run(key);
    return hits.length;
  }
}

export class MemoryDedupeStore extends SqliteDedupeStore {
  constructor() {
    super(openStore(CHANNELS_FILE, CHANNELS_MIGRATIONS));
  }
}

/** The Message-IDs that have started a run. Unlike a dedupe entry, a key stays for good. */
export class SqliteSupportIntakeLedger {
  private readonly store: Store;

  constructor(store: Store) {
    this.store = store;
  }

  has(key: string): boolean {
    return this.store.prepare("SELECT 1 FROM support_intake WHERE key = ?").get(key) !== undefined;
  }

  /** A key that is there keeps its first time. */
  add(key: string, at: string): void {
    this.store.prepare("INSERT INTO support_intake (key, at) VALUES (?, ?) ON CONFLICT DO NOTHING").run(key, at);
  }
}
