import type {
  Actor,
  ApprovalItem,
  Correlation,
  EventEnvelope,
  ExecutionSnapshot,
  JsonValue,
  RecordRef,
  SnapshotComponents,
} from "@plenvaro/contracts";
import { systemClock } from "@plenvaro/core";
import { createSnapshot } from "./execution-snapshot.ts";
import { DEFAULT_POLICY, type TxnPolicy } from "./policy.ts";
import type { TxnOptions } from "./ports.ts";
import { createIdFactory } from "./txn-id.ts";
import { MemoryTxnStore, type SqliteTxnStore } from "./txn-store.ts";

export interface Announcement {
  workspace_id: string;
  actor: Actor;
  subject?: RecordRef;
  correlation?: Partial<Correlation>;
  payload: JsonValue;
  /** The card that the event is about. */
  item_id?: string;
}

/** Says what a write means. The event leaves once the write is safe. */
export type Announce = (type: string, announcement: Announcement) => EventEnvelope;

/** What the bus, the ledger and the executor share. */
export class TxnRuntime {
  readonly opts: TxnOptions;
  readonly store: SqliteTxnStore;
  readonly policy: TxnPolicy;
  readonly newId: (prefix: string) => string;
  /** Applies an approved card. */
  applier: ((item: ApprovalItem) => Promise<unknown>) | undefined;

  constructor(opts: TxnOptions) {
    this.opts = opts;
    this.store = opts.store ?? new MemoryTxnStore();
    this.policy = { ...DEFAULT_POLICY, ...opts.policy };
    this.newId = createIdFactory(
      () => this.now(),
      () => this.random(),
    );
  }

  now(): string {
    return (this.opts.clock ?? systemClock).now();
  }

  random(): number {
    return (this.opts.random ?? Math.random)();
  }

  sample(): number {
    return this.opts.sampler ? this.opts.sampler() : this.random();
  }

  tx<T>(fn: () => T): T {
    return this.store.transaction(fn);
  }

  /** Writes in one transaction. What it announces is listed in the same one, and sent in order after it. */
  async commit<T>(write: (announce: Announce) => T): Promise<T> {
    const events: EventEnvelope[] = [];
    const result = this.tx(() =>
      write((type, announcement) => {
        const event = this.envelope(type, announcement);
        if (announcement.item_id !== undefined) this.store.pushEventId(announcement.item_id, event.id);
        events.push(event);
        return event;
      }),
    );
    // All at once: while one is being waited for, the events of a later write could overtake the rest.
    await Promise.all(events.map(async (event) => this.opts.eventSink(event)));
    return result;
  }

  emit(type: string, announcement: Announcement): Promise<EventEnvelope> {
    return this.commit((announce) => announce(type, announcement));
  }

  /** One function for what is approved and for what is about to be applied, so that the two can be compared. */
  snapshot(components: SnapshotComponents): ExecutionSnapshot {
    return createSnapshot(components);
  }

  private envelope(type: string, announcement: Announcement): EventEnvelope {
    const { workspace_id, actor, subject, correlation, payload } = announcement;
    return {
      id: this.newId("evt"),
      schema_version: 1,
      workspace_id,
      type,
      at: this.now(),
      actor,
      ...(subject && { subject }),
      correlation: { trace_id: this.newId("tr"), ...correlation },
      payload,
    };
  }
}
