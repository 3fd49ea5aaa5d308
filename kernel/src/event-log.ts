import type { EventEnvelope, EventInput } from "@plenvaro/contracts";
import { openStore, systemClock, type Clock, type Migration, type Store, type SyncStatement } from "@plenvaro/core";
import { verifyRows, type ChainVerdict } from "./event-chain.ts";
import { buildReadQuery, type EventFilter } from "./event-query.ts";
import {
  assertEventInput,
  buildEnvelope,
  EVENT_COLUMNS,
  insertParams,
  toEnvelope,
  type EventRow,
} from "./event-row.ts";
import { invalidInput } from "./kernel-error.ts";
import { createUlidFactory } from "./ulid.ts";

/** Only ever appended to: a released version never changes. */
export const EVENT_LOG_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE events (
        id TEXT PRIMARY KEY, schema_version INTEGER NOT NULL, workspace_id TEXT NOT NULL, type TEXT NOT NULL,
        at TEXT NOT NULL, actor_kind TEXT NOT NULL, actor_id TEXT NOT NULL, actor_run_id TEXT, subject_type TEXT,
        subject_id TEXT, trace_id TEXT NOT NULL, run_id TEXT, work_item_id TEXT, change_id TEXT, execution_id TEXT,
        payload TEXT NOT NULL, payload_encrypted TEXT, prev_hash TEXT, hash TEXT NOT NULL);
      CREATE INDEX events_workspace ON events (workspace_id, id);
      CREATE INDEX events_type ON events (workspace_id, type, id);
      CREATE INDEX events_at ON events (workspace_id, at);
      CREATE INDEX events_run ON events (workspace_id, run_id, id) WHERE run_id IS NOT NULL;`,
  },
  {
    version: 2,
    sql: `
      CREATE TABLE emitted_events (
        workspace_id TEXT NOT NULL, emitted_id TEXT NOT NULL, event_id TEXT NOT NULL,
        PRIMARY KEY (workspace_id, emitted_id)) WITHOUT ROWID;`,
  },
  {
    // Every append writes a page of each index, so the index over ids of all workspaces goes.
    version: 3,
    sql: `
      ALTER TABLE events RENAME TO older_events;
      CREATE TABLE events (
        id TEXT NOT NULL, schema_version INTEGER NOT NULL, workspace_id TEXT NOT NULL, type TEXT NOT NULL,
        at TEXT NOT NULL, actor_kind TEXT NOT NULL, actor_id TEXT NOT NULL, actor_run_id TEXT, subject_type TEXT,
        subject_id TEXT, trace_id TEXT NOT NULL, run_id TEXT, work_item_id TEXT, change_id TEXT, execution_id TEXT,
        payload TEXT NOT NULL, payload_encrypted TEXT, prev_hash TEXT, hash TEXT NOT NULL);
      INSERT INTO events SELECT * FROM older_events;
      DROP TABLE older_events;
      CREATE UNIQUE INDEX events_workspace ON events (workspace_id, id);
      CREATE INDEX events_type ON events (workspace_id, type, id);
      CREATE INDEX events_at ON events (workspace_id, at);
      CREATE INDEX events_run ON events (workspace_id, run_id, id) WHERE run_id IS NOT NULL;`,
  },
];

/** It steps from workspace to workspace, since no index holds the ids of all. */
const GREATEST_ID = `
  WITH RECURSIVE known (ws) AS (
    SELECT min(workspace_id) FROM events
    UNION ALL SELECT (SELECT min(workspace_id) FROM events WHERE workspace_id > ws) FROM known WHERE ws IS NOT NULL)
  SELECT max((SELECT max(id) FROM events WHERE workspace_id = ws)) AS id FROM known`;
const PAGE = 1_000;
const HASH_COLUMN = EVENT_COLUMNS.indexOf("hash");

export interface EventLogOptions {
  /** The file. Without one the log lives in memory. */
  dbPath?: string;
  clock?: Clock;
  /** Gives numbers from 0 up to, not including, 1. */
  random?: () => number;
}

/** The journal: what happened in each workspace, chained by hashes. One process appends to a file. */
export class SqliteEventLog {
  private readonly store: Store;
  private readonly clock: Clock;
  private readonly nextId: (at: string) => string;
  private readonly insert: SyncStatement;
  private readonly lastEvent: SyncStatement<{ id: string; hash: string }>;
  private readonly findEmitted: SyncStatement<EventRow>;
  private readonly noteEmitted: SyncStatement;
  /** By workspace, the hash that its next event follows. It spares each append a read transaction. */
  private readonly lastHashes = new Map<string, string>();
  private readonly watchers = new Set<(event: EventEnvelope) => void>();

  constructor({ dbPath, clock = systemClock, random = Math.random }: EventLogOptions = {}) {
    this.store = openStore("events.db", EVENT_LOG_MIGRATIONS, { ...(dbPath !== undefined && { dbPath }), clock });
    this.clock = clock;
    const greatest = this.store.prepare<{ id: string | null }>(GREATEST_ID).get()?.id;
    this.nextId = createUlidFactory(random, greatest ?? undefined);
    const places = EVENT_COLUMNS.map(() => "?").join(", ");
    this.insert = this.store.prepare(`INSERT INTO events (${EVENT_COLUMNS.join(", ")}) VALUES (${places})`);
    this.lastEvent = this.store.prepare("SELECT id, hash FROM events WHERE workspace_id = ? ORDER BY id DESC LIMIT 1");
    this.findEmitted = this.store.prepare(`
      SELECT events.* FROM emitted_events AS emitted JOIN events ON events.id = event_id
      WHERE emitted.workspace_id = ? AND emitted_id = ?`);
    this.noteEmitted = this.store.prepare(
      "INSERT INTO emitted_events (workspace_id, emitted_id, event_id) VALUES (?, ?, ?)",
    );
  }

  /** Gives the event its id, its time and its place in the chain. One that its emitter repeats has them already. */
  append(input: EventInput): EventEnvelope {
    assertEventInput(input);
    const { workspace_id, id } = input;
    if (id === undefined) return this.write(input);
    try {
      return this.store.transaction(() => this.writeOnce(input, id));
    } catch (error) {
      // The event may have been written and rolled back.
      this.lastHashes.delete(workspace_id);
      throw error;
    }
  }

  private writeOnce(input: EventInput, emitted_id: string): EventEnvelope {
    const known = this.findEmitted.get(input.workspace_id, emitted_id);
    if (known) return toEnvelope(known);
    const event = this.write(input);
    this.noteEmitted.run(input.workspace_id, emitted_id, event.id);
    return event;
  }

  private write(input: EventInput): EventEnvelope {
    const { workspace_id } = input;
    const prev_hash = this.lastHashes.get(workspace_id) ?? this.lastEvent.get(workspace_id)?.hash;
    if (input.prev_hash !== undefined && input.prev_hash !== prev_hash) {
      throw invalidInput("prev_hash is not the hash of the workspace's last event");
    }
    const at = this.clock.now();
    const event = buildEnvelope(input, { id: this.nextId(at), at, prev_hash });
    const values = insertParams(event);
    this.insert.run(...values);
    this.lastHashes.set(workspace_id, String(values[HASH_COLUMN]));
    for (const watcher of this.watchers) watcher(event);
    return event;
  }

  /** For waking a reader: it is called inside `append`, so it does no work and never throws. Gives the way to end it. */
  onAppend(watcher: (event: EventEnvelope) => void): () => void {
    this.watchers.add(watcher);
    return () => void this.watchers.delete(watcher);
  }

  async *read(filter: EventFilter): AsyncGenerator<EventEnvelope> {
    for (const row of this.rows(filter)) yield toEnvelope(row);
  }

  readSync(filter: EventFilter): EventEnvelope[] {
    return Array.from(this.rows(filter), toEnvelope);
  }

  /** The workspace's newest event of a type, as fast in a long log as in a short one. */
  latest(workspace_id: string, type: string): EventEnvelope | undefined {
    const row = this.store
      .prepare<EventRow>("SELECT * FROM events WHERE workspace_id = ? AND type = ? ORDER BY id DESC LIMIT 1")
      .get(workspace_id, type);
    return row && toEnvelope(row);
  }

  /** The id of the workspace's newest event: as `since`, it reads only what is yet to come. */
  lastId(workspace_id: string): string | undefined {
    return this.lastEvent.get(workspace_id)?.id;
  }

  verifyChain(workspace_id: string): ChainVerdict {
    return verifyRows(this.rows({ workspace_id }));
  }

  close(): void {
    this.store.close();
  }

  /** A log can be larger than the memory, so it is read in pages. */
  private *rows(filter: EventFilter): Generator<EventRow> {
    let { since, limit } = filter;
    let page: EventRow[];
    do {
      const query = buildReadQuery({ ...filter, since, limit }, PAGE);
      page = query ? this.store.prepare<EventRow>(query.sql).all(...query.parameters) : [];
      yield* page;
      since = page.at(-1)?.id;
      if (limit !== undefined) limit -= page.length;
    } while (page.length === PAGE && limit !== 0);
  }
}
